import { expect, test } from "vitest";
import type { PixelSource } from "../render/png-canvas";
import { buildEscPosCutBytes, encodeCanvasToEscPosBytes } from "./raster";
import { buildEpsonPrintConfigBytes, buildEpsonPrintConfigCommandString } from "./tuning";

const hex = (bytes: Uint8Array) => Buffer.from(bytes).toString("hex");

/**
 * Pixels not given stay zero, which is transparent and therefore prints as white.
 */
function picture(width: number, height: number, pixels: number[][] = []): PixelSource {
  const data = new Uint8Array(width * height * 4);
  pixels.forEach((pixel, index) => {
    data.set(pixel, index * 4);
  });
  return { width, height, getContext: () => ({ getImageData: () => ({ width, height, data }) }) };
}

test("Tuning: presets in any spelling, anything else is the printer's own", () => {
  expect(hex(buildEpsonPrintConfigBytes({ printSpeed: " FAST ", printDensity: "Low" }))).toBe(
    "1d284b020031fc1d284b0200320d",
  );
  expect(hex(buildEpsonPrintConfigBytes({ printSpeed: "x" }))).toBe("1d284b020031001d284b02003200");
  // One character stands for one byte, even above the ASCII range.
  expect(buildEpsonPrintConfigCommandString({ printDensity: "low" }).charCodeAt(6)).toBe(0xfc);
});

test("Black is what looks dark on white paper", () => {
  const grey = (level: number) => [level, level, level, 255];
  // Grey 159 prints and 160 does not. Black with alpha 96 looks like 255 - 96 = 159 on white and
  // prints; with alpha 95 it looks like 160 and does not.
  const pixels = [
    grey(159),
    grey(160),
    [0, 0, 0, 96],
    [0, 0, 0, 95],
    [0, 0, 0, 0],
    grey(0),
    grey(255),
    grey(0),
    grey(0),
  ];
  const bytes = encodeCanvasToEscPosBytes(picture(9, 1, pixels), { cut: false });
  // Nine pixels need two bytes per row. The first eight give 10100101, which is a5; the ninth is
  // filled up with zeros to 80.
  expect(hex(bytes)).toBe("1b401b61011d76300002000100a580");
});

test("A stream for the showroom ends after 2800 rows, with pulse and cut as asked for", () => {
  const stream = encodeCanvasToEscPosBytes(picture(8, 3000), { pulseDrawer: true });
  // One byte per row, then 2800 rows: 0x0af0 with the low byte first.
  expect(hex(stream.subarray(9, 13))).toBe("0100f00a");
  expect(hex(stream.subarray(13 + 2800))).toBe("1b700019fa1d564200");
  // The header takes 13 bytes, so 14 means a single row: a negative limit still leaves one.
  expect(encodeCanvasToEscPosBytes(picture(8, 30), { maxHeight: -5, cut: false })).toHaveLength(14);
  expect(hex(buildEscPosCutBytes({ pulseDrawer: true }))).toBe("1b401b700019fa1d564200");
  expect(() => encodeCanvasToEscPosBytes(picture(0, 5))).toThrow("Invalid receipt image dimensions");
});
