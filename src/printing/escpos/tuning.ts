import {
  type EpsonPrintDensity,
  type EpsonPrintSpeed,
  normalizeEpsonPrintDensity,
  normalizeEpsonPrintSpeed,
} from "../../storage/settings/epson-printer";

const SPEED_BYTES: Record<EpsonPrintSpeed, number> = { default: 0, slow: 1, medium: 5, fast: 13 };
const DENSITY_BYTES: Record<EpsonPrintDensity, number> = { low: 0xfc, normal: 0, high: 3, max: 6 };

export interface PrintTuning {
  printSpeed?: string;
  printDensity?: string;
}

/** Both settings last until the printer is reset. */
export function buildEpsonPrintConfigBytes({ printSpeed, printDensity }: PrintTuning): Uint8Array {
  const density = DENSITY_BYTES[normalizeEpsonPrintDensity(printDensity)];
  const speed = SPEED_BYTES[normalizeEpsonPrintSpeed(printSpeed)];
  return Uint8Array.of(0x1d, 0x28, 0x4b, 2, 0, 0x31, density, 0x1d, 0x28, 0x4b, 2, 0, 0x32, speed);
}

/** One character for each byte, as the browser's print script wants it. */
export function buildEpsonPrintConfigCommandString(tuning: PrintTuning): string {
  return String.fromCharCode(...buildEpsonPrintConfigBytes(tuning));
}
