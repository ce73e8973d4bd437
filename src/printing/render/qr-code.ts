import { create, type QRCodeOptions } from "qrcode";
import { utf8ToBytes } from "../../base/bytes";
import type { Raster } from "./raster";

/** White modules that readers need around the code. */
const QUIET_ZONE = 4;

export interface QrCode {
  /** Pixels of one module. */
  scale: number;
  /** Pixels of a side, quiet zone included. */
  side: number;
  /** Modules of a side. */
  size: number;
  isDark(row: number, column: number): boolean;
}

/** As large as fits into that many pixels. Throws when the text is too long. */
export function createQrCode(text: string, maxSide: number): QrCode {
  // Trying all masks for the best one takes ten times as long, and signatures are as random as a mask makes them.
  const options: QRCodeOptions = { errorCorrectionLevel: "M", maskPattern: 2 };
  const { modules } = create([{ data: utf8ToBytes(text), mode: "byte" }], options);
  const size = modules.size;
  const scale = Math.max(1, Math.floor(maxSide / (size + 2 * QUIET_ZONE)));
  return {
    scale,
    size,
    side: scale * (size + 2 * QUIET_ZONE),
    isDark: (row, column) => Boolean(modules.get(row, column)),
  };
}

export function drawQrCode(raster: Raster, { scale, size, isDark }: QrCode, x: number, y: number): void {
  for (let row = 0; row < size; row++) {
    for (let column = 0; column < size; column++) {
      if (!isDark(row, column)) continue;
      raster.fillRectangle(x + (QUIET_ZONE + column) * scale, y + (QUIET_ZONE + row) * scale, scale, scale);
    }
  }
}
