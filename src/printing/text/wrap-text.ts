/*
 * Breaks text into lines of limited width for printing, at blanks where possible, and keeps the
 * line breaks it already has.
 */
import { dropInvisible } from "./columns";

/** Lines of at most so many characters; words that are longer are cut. */
export function wrapText(text: string | null | undefined, columns: number): string[] {
  const content = dropInvisible(text ?? "");
  // Blank text still gives one empty line, so the result is never an empty list.
  return content.trim() ? content.split(/\r?\n/).flatMap((piece) => wrapPiece(piece.trimEnd(), columns)) : [""];
}

function wrapPiece(piece: string, columns: number): string[] {
  if (piece.length <= columns) return [piece];
  const lines: string[] = [];
  let current = "";
  const emit = () => {
    if (current.trim()) lines.push(current.trimEnd());
    current = "";
  };
  for (const run of piece.match(/\s+|\S+/g) ?? []) {
    if (run.length > columns) {
      emit();
      // With 4 columns, a word of 10 characters fills two lines, and its last 2 characters stay in
      // `current` so that the next words can follow them.
      const fullLines = Math.floor(run.length / columns);
      for (let line = 0; line < fullLines; line++) lines.push(run.slice(line * columns, (line + 1) * columns));
      current = run.slice(fullLines * columns);
    } else if (current && current.length + run.length <= columns) {
      current += run;
    } else {
      emit();
      current = run.trimStart();
    }
  }
  emit();
  return lines;
}
