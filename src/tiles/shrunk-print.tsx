import { useEffect, useRef } from "react";
import { decodePngDataUrlToCanvas, type PixelData } from "../printing/render/png-canvas";

/** Browsers draw nothing on a canvas that is higher. */
const MAX_CANVAS_HEIGHT = 16_000;

export interface ShrunkPrintProps {
  dataUrl: string;
  width: number;
  height: number;
  /** Of the printer's dots. */
  scale: number;
}

/**
 * Lies over a print that is shown smaller than it is. Browsers leave out every other line of dots then: the "-" of a
 * receipt number disappears, and a "," looks like a ".". Here each pixel gets the mean of its dots.
 */
export function ShrunkPrint({ dataUrl, width, height, scale }: ShrunkPrintProps) {
  const canvas = useRef<HTMLCanvasElement>(null);
  const ratio = scale * window.devicePixelRatio;
  const [columns, lines] = [Math.round(width * ratio), Math.round(height * ratio)];
  const isNeeded = ratio < 1 && lines <= MAX_CANVAS_HEIGHT;
  useEffect(() => {
    const context = isNeeded && canvas.current?.getContext("2d");
    if (!context) return;
    const print = decodePngDataUrlToCanvas(dataUrl).getContext()!.getImageData();
    context.putImageData(shrink(print, columns, lines), 0, 0);
  }, [isNeeded, dataUrl, columns, lines]);
  if (!isNeeded) return null;
  const place = { position: "absolute", inset: 0, width: width * scale, height: height * scale } as const;
  return <canvas ref={canvas} width={columns} height={lines} aria-hidden style={place} />;
}

/** Of a print in black, white and greys. */
function shrink({ data, width, height }: PixelData, columns: number, lines: number): ImageData {
  const shrunk = new ImageData(columns, lines);
  const edges = (length: number, count: number) =>
    Array.from({ length: count + 1 }, (_, index) => Math.round((index * length) / count));
  const [xs, ys] = [edges(width, columns), edges(height, lines)];
  for (let line = 0, target = 0; line < lines; line++) {
    for (let column = 0; column < columns; column++, target += 4) {
      let sum = 0;
      for (let y = ys[line]!; y < ys[line + 1]!; y++) {
        for (let x = xs[column]!; x < xs[column + 1]!; x++) sum += data[(y * width + x) * 4]!;
      }
      const mean = sum / ((ys[line + 1]! - ys[line]!) * (xs[column + 1]! - xs[column]!));
      shrunk.data.set([mean, mean, mean, 255], target);
    }
  }
  return shrunk;
}
