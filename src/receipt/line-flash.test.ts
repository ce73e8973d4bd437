/*
 * Checks which line is flashed when one list of lines follows another, and whether as new or as
 * changed. Each row gives a title, the lines before and after, and the expected kind and id.
 */
import { expect, test } from "vitest";
import { detectReceiptLineFlash, type FlashingLine } from "./line-flash";

/**
 * All start with quantity 1 and price 2, so a row spells out only what differs.
 */
const [a, b, c]: FlashingLine[] = ["a", "b", "c"].map((id) => ({ id, qty: 1, price: 2 })) as FlashingLine[];

// Amounts are compared in thousandths: 1.0004 and 1 both become 1000, hence no flash.
test.each<[string, FlashingLine[] | null, FlashingLine[], string | null]>([
  ["the last of several new lines", null, [a!, b!, c!], "add c"],
  ["a new line before a change", [a!, b!], [{ ...a!, qty: 2 }, b!, c!], "add c"],
  [
    "a quantity before a later price",
    [a!, b!],
    [
      { ...a!, qty: 2 },
      { ...b!, price: 4 },
    ],
    "bump a",
  ],
  [
    "the last of two quantities",
    [a!, b!],
    [
      { ...a!, qty: 2 },
      { ...b!, qty: 2 },
    ],
    "bump b",
  ],
  ["a price where there was none", [{ ...a!, price: null }], [{ ...a!, price: 0 }], "bump a"],
  ["a mirrored line's total", [{ ...a!, total: 1 }], [{ ...a!, total: 2 }], "bump a"],
  ["nothing for less than a thousandth", [a!], [{ ...a!, qty: 1.0004 }], null],
  ["nothing for a line that went or moved", [a!, b!, c!], [c!, a!], null],
  ["nothing on an empty receipt", [a!], [], null],
])("flashes %s", (_, before, after, expected) => {
  const flash = detectReceiptLineFlash(before, after);
  expect(flash && `${flash.kind} ${flash.lineId}`).toBe(expected);
});
