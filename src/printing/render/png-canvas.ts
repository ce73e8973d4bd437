import { type DecodedPng, decode } from "fast-png";
import { base64ToBytes } from "../../base/bytes";

/** What printers read of a browser's canvas: the pixels as red, green, blue and alpha, line after line. */
export interface PixelSource {
  width: number;
  height: number;
  getContext(kind?: "2d"): {
    getImageData(left?: number, top?: number, width?: number, height?: number): PixelData;
  } | null;
}

export interface PixelData {
  width: number;
  height: number;
  data: Uint8Array | Uint8ClampedArray;
}

const PNG_SIGNATURE_LENGTH = 8;
const BYTES_PER_PIXEL = 4;

/**
 * Takes a data URL or bare Base64, and works without a browser: the device host prints with it, too.
 * The decoder ignores checksums, so a picture that is complete but wrongly summed still prints.
 */
export function decodePngDataUrlToCanvas(value: string): PixelSource {
  const png = base64ToBytes(value.slice(value.indexOf(",") + 1));
  if (png.length < PNG_SIGNATURE_LENGTH) throw new Error("Invalid receipt PNG data for printing");
  const image = toRgba(decode(png));
  const { width, height } = image;
  if (width === 0 || height === 0) throw new Error("Failed to decode receipt PNG image for printing");
  return {
    width,
    height,
    getContext: () => ({
      getImageData: (left = 0, top = 0, areaWidth = width, areaHeight = height) =>
        left === 0 && top === 0 && areaWidth === width && areaHeight === height
          ? image
          : cutOut(image, left, top, areaWidth, areaHeight),
    }),
  };
}

/** The pixels are read here, not by a canvas of the browser: those end at some 16,000 lines. */
export async function dataUrlToCanvas(dataUrl: string): Promise<PixelSource> {
  return decodePngDataUrlToCanvas(dataUrl);
}

/** Lines outside the picture stay transparent. */
function cutOut(image: PixelData, left: number, top: number, width: number, height: number): PixelData {
  const data = new Uint8Array(width * height * BYTES_PER_PIXEL);
  const columns = Math.min(width, image.width - left);
  const lastLine = Math.min(height, image.height - top);
  for (let line = Math.max(0, -top); line < lastLine && columns > 0; line++) {
    const start = ((top + line) * image.width + left) * BYTES_PER_PIXEL;
    data.set(image.data.subarray(start, start + columns * BYTES_PER_PIXEL), line * width * BYTES_PER_PIXEL);
  }
  return { width, height, data };
}

function toRgba(image: DecodedPng): PixelData {
  const { width, height } = image;
  const data = new Uint8Array(width * height * BYTES_PER_PIXEL);
  if (image.channels === 1 && image.depth <= 8) paintByTable(image, data);
  else paintBySamples(image, data);
  return { width, height, data };
}

/** One number for each pixel, several of which may share a byte: receipts have a bit each, and many millions of them. */
function paintByTable({ width, height, depth, data: packed, palette }: DecodedPng, data: Uint8Array): void {
  const lightest = 2 ** depth - 1;
  const table = new Uint8Array((lightest + 1) * BYTES_PER_PIXEL).fill(255);
  for (let value = 0; value <= lightest; value++) {
    const grey = (value * 255) / lightest;
    table.set(palette ? (palette[value] ?? []) : [grey, grey, grey], value * BYTES_PER_PIXEL);
  }
  const colors = new Uint32Array(table.buffer);
  const pixels = new Uint32Array(data.buffer);
  const bytesPerLine = Math.ceil((width * depth) / 8);
  for (let line = 0, pixel = 0; line < height; line++) {
    for (let bit = 0; bit < width * depth; bit += depth, pixel++) {
      const byte = packed[line * bytesPerLine + (bit >> 3)]!;
      pixels[pixel] = colors[(byte >> (8 - depth - (bit & 7))) & lightest]!;
    }
  }
}

function paintBySamples({ channels, depth, data: samples }: DecodedPng, data: Uint8Array): void {
  const shift = depth === 16 ? 8 : 0;
  const [green, blue] = channels < 3 ? [0, 0] : [1, 2];
  const hasAlpha = channels % 2 === 0;
  for (let from = 0, to = 0; to < data.length; from += channels, to += BYTES_PER_PIXEL) {
    data[to] = samples[from]! >> shift;
    data[to + 1] = samples[from + green]! >> shift;
    data[to + 2] = samples[from + blue]! >> shift;
    data[to + 3] = hasAlpha ? samples[from + channels - 1]! >> shift : 255;
  }
}
