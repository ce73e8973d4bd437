import { toNumber } from "../sales/money";

export interface ReceiptLineFlash {
  lineId: string;
  /** "add": the line is new; "bump": its quantity or price changed. */
  kind: "add" | "bump";
}

/** Customer displays mirror lines that carry a unit price and a total of their own. */
export interface FlashingLine {
  id: string;
  qty?: number | null;
  price?: number | null;
  unitPrice?: number | null;
  total?: number | null;
}

type Lines = readonly FlashingLine[] | null | undefined;

const PRICES = ["price", "unitPrice", "total"] as const satisfies (keyof FlashingLine)[];

/** The line to highlight after a change: the last new one, else the last with another quantity, else another price. */
export function detectReceiptLineFlash(oldLines: Lines, newLines: Lines): ReceiptLineFlash | null {
  const oldById = new Map((oldLines ?? []).map((line) => [line.id, line]));
  const lines = newLines ?? [];
  const added = lines.findLast((line) => !oldById.has(line.id));
  if (added) return { lineId: added.id, kind: "add" };
  const differs = (line: FlashingLine, field: keyof FlashingLine) =>
    !isSameAmount(oldById.get(line.id)![field], line[field]);
  const bumped =
    lines.findLast((line) => differs(line, "qty")) ??
    lines.findLast((line) => PRICES.some((field) => differs(line, field)));
  return bumped ? { lineId: bumped.id, kind: "bump" } : null;
}

function isSameAmount(left: unknown, right: unknown): boolean {
  if (left == null || right == null) return (left ?? null) === (right ?? null);
  return toThousandths(left) === toThousandths(right);
}

const toThousandths = (value: unknown): number => Math.floor(toNumber(value) * 1000 + 0.5);
