/*
 * Checks the drawing of paper from several sides: where text lands, how long lines shrink and
 * wrap, which glyph a letter gets, and how PNG pictures are read back. Layout is tested through
 * the finished picture, by going from markup to PNG to pixels and looking for ink, while wrapping
 * and glyph lookup are called directly. Widths are given as characters times 12, the width of font
 * A, and 48 of these fill the paper.
 */
import { encode } from "fast-png";
import { expect, test } from "vitest";
import { bytesToBase64 } from "../../base/bytes";
import { readMarkup, type TextRun } from "../text/markup";
import { FONTS, unicodeToCp437 } from "./bitmap-font";
import { drawPaper } from "./paper";
import { decodePngDataUrlToCanvas } from "./png-canvas";
import { fitRuns, wrapRuns } from "./wrap-runs";

/** The columns of ink of each line of text, in characters. */
function readInk(markup: string): [first: number, last: number][] {
  const { width, height, data } = decodePngDataUrlToCanvas(drawPaper(readMarkup(markup), null).toDataUrl())
    .getContext()!
    .getImageData();
  const columns: [number, number][] = [];
  // Text begins below the top margin of 8 and ends above the bottom margin of 16. Steps of 24 suit
  // plain lines in font A; empty lines, rules or double height would throw the count off.
  for (let top = 8; top + 24 <= height - 16; top += 24) {
    // A column has ink if the red byte of at least one of its 24 pixels is 0.
    const inked = Array.from({ length: width }, (_, x) => x).filter((x) =>
      Array.from({ length: 24 }, (_, line) => data[((top + line) * width + x) * 4]).includes(0),
    );
    // Pixels become character places: ink at pixel 276 belongs to character 23.
    columns.push([Math.floor(inked[0]! / 12), Math.floor(inked.at(-1)! / 12)]);
  }
  return columns;
}

test("text stands at the edges and in the middle, and a line that is too long goes on below", () => {
  // "cc" is 24 pixels wide, which leaves 552 free; half of that is 276, or character 23. The 61
  // characters of x and y break at their blank.
  expect(readInk(`a<R>b</R><BR><C>cc<BR></C>${"x".repeat(40)} ${"y".repeat(20)}<BR><R>r`)).toEqual([
    [0, 47],
    [23, 24],
    [0, 39],
    [0, 19],
    [47, 47],
  ]);
  // No room side by side: the amount keeps its edge.
  expect(readInk(`${"x".repeat(45)}<R>12,50</R>`)).toEqual([
    [0, 44],
    [43, 47],
  ]);
});

test("a line that is too wide gives up blanks before it wraps at one", () => {
  const run = (text: string): TextRun => ({ text, font: "A", bold: false, doubleHeight: false });
  const textOf = (runs: TextRun[]) => runs.map(({ text }) => text).join("|");
  // The two runs have 24 characters for 20 places. Runs of blanks shrink, but one blank stays
  // between the words, which leaves 7 + 13.
  expect(textOf(fitRuns([run("2x Tee    "), run("100000,00  19%")], 20 * 12))).toBe("2x Tee |100000,00 19%");
  // A word may reach across two runs and must not be torn there, as "bb|b" shows. Nine letters
  // without a blank are cut at the width.
  expect(wrapRuns([run("aaa bb"), run("b cc "), run(" ddddddddd")], 5 * 12).map(textOf)).toEqual([
    "aaa",
    "bb|b",
    "cc ",
    "ddddd",
    "dddd",
  ]);
});

test("the fonts know European letters, and the bare letter where an accent is foreign", () => {
  // Splitting by code units takes the emoji apart into two halves, which is why two question marks
  // end the list below.
  const glyphs = (text: string) => text.split("").map((unit) => unicodeToCp437(unit.charCodeAt(0)));
  expect(glyphs("AÄöß–…→\tç€ệ😀")).toEqual([
    0x41, 0x8e, 0x94, 0xe1, 0x2d, 0x2e, 0x1a, 0x3f, 0x87, 0x100, 0x65, 0x3f, 0x3f,
  ]);
  expect(glyphs("\u00a0\u202f‑‐″’´⁄")).toEqual(glyphs("  --\"''/"));
  expect(glyphs("®™©¾³¹‰")).not.toContain(0x3f);
  for (const glyph of glyphs("ÇñłŁšŽőřğİșØþĳΩλЖщЇґ®™©¾³¹‰")) {
    for (const { data, height } of Object.values(FONTS)) {
      // A glyph takes two bytes for each line, so 48 in font A and 32 in font B. A place beyond
      // the table would give an empty part and fail as well.
      expect(data.subarray(glyph * height * 2, (glyph + 1) * height * 2).some(Boolean)).toBe(true);
    }
  }
});

test("pictures are read whatever their colours, in whole or in part, and despite a wrong checksum", () => {
  // Two channels are grey and alpha: the pair 7, 9 must come back as 7, 7, 7, 9.
  const png = encode({ width: 2, height: 2, channels: 2, depth: 8, data: Uint8Array.of(0, 255, 7, 9, 255, 0, 1, 2) });
  // The checksum of the pixels ends four bytes before that of their chunk and the closing chunk of twelve.
  png[png.length - 12 - 4 - 1]! ^= 0xff;
  const context = decodePngDataUrlToCanvas(bytesToBase64(png)).getContext()!;
  expect([...context.getImageData().data]).toEqual([0, 0, 0, 255, 7, 7, 7, 9, 255, 255, 255, 0, 1, 1, 1, 2]);
  // The area begins at the last pixel and is two lines high, so its second line lies outside the
  // picture and is transparent.
  expect([...context.getImageData(1, 1, 1, 2).data]).toEqual([1, 1, 1, 2, 0, 0, 0, 0]);
  const palette = [
    [1, 2, 3],
    [4, 5, 6],
    [7, 8, 9],
    [0, 0, 0],
  ] as never;
  // With two bits per pixel, 0x40 begins with 01 and 0x80 with 10, which pick the second and third
  // colour. Each line starts a new byte.
  const indexed = encode({ width: 1, height: 2, channels: 1, depth: 2, data: Uint8Array.of(0x40, 0x80), palette });
  const colors = decodePngDataUrlToCanvas(bytesToBase64(indexed)).getContext()!.getImageData();
  expect([...colors.data]).toEqual([4, 5, 6, 255, 7, 8, 9, 255]);
  expect(() => decodePngDataUrlToCanvas("data:,")).toThrow("Invalid receipt PNG data for printing");
});
