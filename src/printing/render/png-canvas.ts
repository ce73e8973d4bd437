import { convertIndexedToRgb, decode } from "fast-png";
import { base64ToBytes } from "../../storage/bytes";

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

/** Takes a data URL or bare Base64, and works without a browser: the device host prints with it, too. */
export function decodePngDataUrlToCanvas(value: string): PixelSource {
  const { width, height, data } = toRgba(base64ToBytes(value.slice(value.indexOf(",") + 1)));
  return {
    width,
    height,
    getContext: () => ({ getImageData: () => ({ width, height, data }) }),
  };
}

export async function dataUrlToCanvas(dataUrl: string): Promise<PixelSource> {
  return decodePngDataUrlToCanvas(dataUrl);
}

function toRgba(png: Uint8Array): PixelData {
  const image = decode(png);
  const { width, height } = image;
  const samples = image.palette ? convertIndexedToRgb(image) : image.data;
  const channels = samples.length / (width * height);
  const data = new Uint8Array(width * height * 4);
  for (let pixel = 0; pixel < width * height; pixel++) {
    const at = pixel * channels;
    for (let color = 0; color < 3; color++) data[pixel * 4 + color] = samples[at + (channels < 3 ? 0 : color)]!;
    data[pixel * 4 + 3] = channels % 2 === 0 ? samples[at + channels - 1]! : 255;
  }
  return { width, height, data };
}
