/*
 * Checks the measures of the cash dialog for four window sizes, from the window through the
 * content width to the size of a key. The context comes from the real `getLayoutContext`, so its
 * choice of portrait, small and fullscreen is covered as well.
 */
import { expect, test } from "vitest";
import { getLayoutContext } from "../widgets/dialog-layout";
import { getCashCheckoutContentWidth, getCashCheckoutLayout } from "./cash-checkout-layout";

// The last row is the one that the height limits: (250 - 24) / 4 rounds down to keys of 56, though
// the width allows 58.
test.each([
  { width: 1280, height: 800, content: 672, keypad: 412.5, side: 247.5, key: [62, 62], keypadHeight: 272 },
  { width: 800, height: 1280, content: 372, keypad: 372, side: 372, key: [55, 55], keypadHeight: 244 },
  { width: 400, height: 800, limit: 600, content: 384, keypad: 384, side: 384, key: [57, 57], keypadHeight: 252 },
  { width: 800, height: 400, limit: 250, content: 784, keypad: 388, side: 388, key: [58, 56], keypadHeight: 248 },
])("keypad and amounts share a window of $width x $height", ({ width, height, limit, key, ...expected }) => {
  const context = getLayoutContext({ width, height });
  const layout = getCashCheckoutLayout(getCashCheckoutContentWidth(context), { ...context, bodyMaxHeight: limit });
  expect(layout).toMatchObject({
    contentWidth: expected.content,
    keypadWidth: expected.keypad,
    sideWidth: expected.side,
    keyWidth: key[0],
    keyHeight: key[1],
    keypadHeight: expected.keypadHeight,
  });
});
