/*
 * Checks the arithmetic of dialog layouts and the fading of colours with plain numbers and
 * strings, without rendering anything. Many of the cases sit right where a result switches.
 */
import { expect, test } from "vitest";
import { getBodyContext, getLayoutContext, getPosDialogLayoutMode, getScrollbarMetrics } from "./dialog-layout";
import { fadeColor } from "./fade-color";

// A short side of 450 is still small and 451 no longer is; a square window counts as vertical.
test.each([
  [1280, 800, "horizontal"],
  [800, 1280, "vertical"],
  [800, 450, "horizontalSmall"],
  [450, 800, "verticalSmall"],
  [451, 800, "vertical"],
  [600, 600, "vertical"],
])("a window of %i x %i is %s", (width, height, mode) => {
  expect(getPosDialogLayoutMode({ width, height })).toBe(mode);
});

test("title, footer and paddings leave the rest of the height to the body", () => {
  const window = { width: 1280, height: 800 };
  const card = getLayoutContext(window);
  const bodyMaxHeight = (hideChrome: boolean, hasClose: boolean) =>
    getBodyContext(card, card.maxHeight, window, { hideChrome, hasClose }).bodyMaxHeight;
  // The card gets 800 - 2 * 44 = 712. Title 60, footer 56 and padding 2 * 12 leave 572, or 628
  // without the footer.
  expect([card.maxHeight, bodyMaxHeight(false, true), bodyMaxHeight(false, false), bodyMaxHeight(true, false)]).toEqual(
    [712, 572, 628, 712],
  );

  const forced = getLayoutContext(window, true);
  expect(forced).toMatchObject({ mode: "horizontalSmall", fullscreen: true, small: false });
  const live = { width: 700, height: 400 };
  // The card height of 0 is ignored in fullscreen, where the live window counts: 400 - 56 - 56 - 2
  // * 8 = 272.
  expect(getBodyContext(forced, 0, live, { hideChrome: false, hasClose: true })).toMatchObject({
    window: live,
    maxHeight: 400,
    bodyMaxHeight: 272,
  });
});

test("the scrollbar shows once the content overflows and keeps a thumb that a finger can hold", () => {
  expect(getScrollbarMetrics(500, 501, 0)).toBeUndefined();
  expect(getScrollbarMetrics(500, 502, 0)).toMatchObject({ trackHeight: 488, thumbHeight: 486 });
  // The proportional thumb would be about 3 high, and the offset lies far past the end, so both
  // limits apply.
  expect(getScrollbarMetrics(300, 30_000, 99_999)).toMatchObject({ thumbHeight: 24, thumbTop: 288 - 24 });
});

// "#0008" doubles to an alpha of 88 hex, and 136 / 255 * 0.8 gives 0.427.
test.each([
  ["#FFFFFF", "rgba(255, 255, 255, 0.8)"],
  ["#0008", "rgba(0, 0, 0, 0.427)"],
  ["#FFFFFF80", "rgba(255, 255, 255, 0.402)"],
  ["rgb(1, 2, 3)", "rgba(1, 2, 3, 0.8)"],
  ["rgba(1,2,3,1.2.3)", "rgba(1,2,3,1.2.3)"],
  ["transparent", "transparent"],
])("%s fades to %s", (color, faded) => {
  expect(fadeColor(color, 0.8)).toBe(faded);
});
