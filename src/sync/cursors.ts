/** Cursors are unsigned decimal texts, longer than a number can hold exactly. */

/** Without leading zeros. Anything else counts as none: the server would refuse it for ever. */
function toDigits(cursor: unknown): string {
  const text = String(cursor ?? "");
  return /^\d+$/.test(text) ? text.replace(/^0+(?=\d)/, "") : "0";
}

export function isCursorGreater(a: unknown, b: unknown): boolean {
  const [left, right] = [toDigits(a), toDigits(b)];
  return left.length === right.length ? left > right : left.length > right.length;
}

/** After which the record of this cursor is listed once more; null for the beginning. */
export function previousCursor(cursor: string): string | null {
  const digits = toDigits(cursor);
  return digits === "0" ? null : String(BigInt(digits) - 1n);
}

/** The greatest of the cursor and the rows', as it was given. */
export function maxCursor(current: string, rows: readonly { readonly lastChanged?: unknown }[]): string {
  return rows.reduce(
    (best, { lastChanged }) => (isCursorGreater(lastChanged, best) ? String(lastChanged) : best),
    current || "0",
  );
}
