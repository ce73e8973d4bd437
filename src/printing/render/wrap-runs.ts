/*
 * Makes text runs fit a line width by shrinking gaps or by breaking into several lines. A run's
 * width is its characters times the width of its font, so both ways measure with runsWidth, and
 * neither changes the runs it is given.
 */
import type { TextRun } from "../text/markup";
import { FONTS } from "./bitmap-font";

export const runsWidth = (runs: readonly TextRun[]): number =>
  runs.reduce((width, { text, font }) => width + text.length * FONTS[font].width, 0);

/** A line that is too wide gives up blanks first, the widest gap before all others: amounts stay at the edge. */
export function fitRuns(runs: readonly TextRun[], width: number): TextRun[] {
  const fitted = runs.map((run) => ({ ...run }));
  while (runsWidth(fitted) > width) {
    const gaps = fitted.flatMap((run) => (run.text.match(/ {2,}/g) ?? []).map((gap) => ({ run, gap })));
    // With no gap of two or more blanks left, this is undefined and the loop ends, even if the
    // line is still too wide.
    const widest = gaps.reduce((best, each) => (each.gap.length > best.gap.length ? each : best), gaps[0]!);
    if (!widest) break;
    widest.run.text = widest.run.text.replace(widest.gap, widest.gap.slice(1));
  }
  return fitted;
}

/** Breaks at blanks; longer words are cut. */
export function wrapRuns(runs: readonly TextRun[], width: number): TextRun[][] {
  if (runsWidth(runs) <= width) return [[...runs]];
  const text = runs.map((run) => run.text).join("");
  let fitting = Math.min(text.length, Math.floor(width / FONTS.B.width));
  while (fitting > 1 && runsWidth(sliceRuns(runs, 0, fitting)) > width) fitting--;
  // A blank right behind the fitting part counts too: for "ab cd" with room for 2, the line ends
  // at 2 and the rest starts at 3.
  const blank = text.lastIndexOf(" ", fitting);
  const end = text.slice(0, Math.max(0, blank)).trim() ? blank : fitting;
  const next = end + text.slice(end).search(/\S|$/);
  const rest = sliceRuns(runs, next, text.length);
  return [sliceRuns(runs, 0, end), ...(rest.length > 0 ? wrapRuns(rest, width) : [])];
}

function sliceRuns(runs: readonly TextRun[], start: number, end: number): TextRun[] {
  let offset = 0;
  return runs.flatMap((run) => {
    // Clamped to 0, since slice would count a negative position from the end of the run.
    const text = run.text.slice(Math.max(0, start - offset), Math.max(0, end - offset));
    offset += run.text.length;
    return text ? [{ ...run, text }] : [];
  });
}
