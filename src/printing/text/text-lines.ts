/*
 * Lays out filled template markup as lines for a fixed-width font. Each line is centred, split
 * between both edges or pushed right, and blanks at its end are cut off.
 */
import { MONOSPACE_WIDTH, pairLine } from "./columns";
import { fillTemplate, type MarkupLine, QR_CODE, readMarkup, type TemplateValues, type TextRun } from "./markup";

const textOf = (runs: readonly TextRun[]) => runs.map((run) => run.text).join("");

/** The template in plain text: one font, one height, no QR code. */
export function expandTemplateToLines(template: string, values: TemplateValues): string[] {
  return readMarkup(fillTemplate(template, values)).flatMap((line) =>
    line === QR_CODE ? [] : [layOutLine(line).trimEnd()],
  );
}

function layOutLine(line: MarkupLine): string {
  const [left, right] = [textOf(line.left), textOf(line.right)];
  const text = left || right;
  // An odd remainder goes to the right: one character gets 23 spaces before it. Text wider than
  // the line gets none and is not cut.
  if (line.align === "center") return " ".repeat(Math.max(0, (MONOSPACE_WIDTH - text.length) >> 1)) + text;
  if (left && right) return pairLine(left, right);
  return right || line.align === "right" ? text.padStart(MONOSPACE_WIDTH) : text;
}
