import { type MarkupLine, QR_CODE, type TextRun } from "../text/markup";
import { FONTS } from "./bitmap-font";
import { drawQrCode, type QrCode } from "./qr-code";
import { Raster, RECEIPT_BITMAP_WIDTH } from "./raster";
import { fitRuns, runsWidth, wrapRuns } from "./wrap-runs";

const TOP_MARGIN = 8;
const BOTTOM_MARGIN = 16;
/** Empty lines part blocks from each other; a whole line would only cost paper. */
const EMPTY_LINE_HEIGHT = 12;
/** Lines of dashes or equals signs are drawn as real lines: offsets and thickness of their strokes. */
const RULE_HEIGHT = 14;
const RULES: Record<string, [offset: number, thickness: number][]> = {
  "-": [[6, 2]],
  "=": [
    [4, 2],
    [8, 2],
  ],
};

interface Piece {
  height: number;
  draw?(raster: Raster, top: number): void;
}

interface PlacedRun extends TextRun {
  x: number;
}

/** The lines of a receipt or report as a picture; without a QR code, its place stays empty. */
export function drawPaper(lines: readonly (MarkupLine | typeof QR_CODE)[], qrCode: QrCode | null): Raster {
  const pieces = lines.flatMap((line) => {
    if (line !== QR_CODE) return layOutLine(line);
    return qrCode ? [layOutQrCode(qrCode)] : [];
  });
  const height = pieces.reduce((sum, piece) => sum + piece.height, TOP_MARGIN + BOTTOM_MARGIN);
  const raster = new Raster(RECEIPT_BITMAP_WIDTH, height);
  let top = TOP_MARGIN;
  for (const piece of pieces) {
    piece.draw?.(raster, top);
    top += piece.height;
  }
  return raster;
}

function layOutQrCode(qrCode: QrCode): Piece {
  const x = startOf(qrCode.side, "center");
  return { height: qrCode.side, draw: (raster, top) => drawQrCode(raster, qrCode, x, top) };
}

function layOutLine({ left, right, align }: MarkupLine): Piece[] {
  // A centred line shows one part only.
  if (left.length === 0) return layOutPart(right, align === "center" ? "center" : "right");
  if (right.length === 0 || align === "center") return layOutPart(left, align);
  const blank = FONTS.A.width;
  const isTooWide = runsWidth(left) + blank + runsWidth(right) > RECEIPT_BITMAP_WIDTH;
  if (isTooWide) return [...layOutPart(left, "left"), ...layOutPart(right, "right")];
  return [layOutRow([...place(left, 0), ...place(right, RECEIPT_BITMAP_WIDTH - runsWidth(right))])];
}

function layOutPart(runs: TextRun[], align: MarkupLine["align"]): Piece[] {
  const text = runs.map((run) => run.text).join("");
  if (!text.trim()) return [{ height: EMPTY_LINE_HEIGHT }];
  const strokes = /^(-{8,}|={8,})$/.test(text) && RULES[text.charAt(0)];
  if (strokes) return [layOutRule(strokes, Math.min(runsWidth(runs), RECEIPT_BITMAP_WIDTH), align)];
  return wrapRuns(fitRuns(runs, RECEIPT_BITMAP_WIDTH), RECEIPT_BITMAP_WIDTH).map((row) => {
    return layOutRow(place(row, startOf(runsWidth(row), align)));
  });
}

function layOutRule(strokes: readonly [number, number][], width: number, align: MarkupLine["align"]): Piece {
  const x = startOf(width, align);
  return {
    height: RULE_HEIGHT,
    draw(raster, top) {
      for (const [offset, thickness] of strokes) raster.fillRectangle(x, top + offset, width, thickness);
    },
  };
}

/** All runs stand on the line's lower edge. */
function layOutRow(runs: readonly PlacedRun[]): Piece {
  const heightOf = ({ font, doubleHeight }: TextRun) => FONTS[font].height * (doubleHeight ? 2 : 1);
  const height = Math.max(...runs.map(heightOf));
  return {
    height,
    draw(raster, top) {
      for (const run of runs) {
        // One stroke of the smaller font is too faint for thermal paper, and for a receipt drawn at half its size.
        const bold = run.bold || run.font === "B";
        raster.drawText(run.text, run.x, top + height - heightOf(run), { ...run, bold });
      }
    },
  };
}

function place(runs: readonly TextRun[], start: number): PlacedRun[] {
  let x = start;
  return runs.map((run) => {
    const placed = { ...run, x };
    x += runsWidth([run]);
    return placed;
  });
}

function startOf(width: number, align: MarkupLine["align"]): number {
  const free = RECEIPT_BITMAP_WIDTH - width;
  return align === "left" ? 0 : align === "right" ? free : Math.floor(free / 2);
}
