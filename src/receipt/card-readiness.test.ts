/*
 * Checks when a receipt may go to card checkout, one table row per case. A row names only what
 * differs from the defaults: no card variant, reader "r1" and a reader that is not ready. The
 * settings are written through their own setters before the check.
 */
import { expect, test } from "vitest";
import type { ReceiptLine } from "../sales/types";
import { setSumUpCardVariant, setSumUpReaderId } from "../storage/settings/sumup";
import { canCheckoutByCard } from "./card-readiness";

/**
 * Without changes this is one piece at 2, enough for a checkout; the cast allows leaving out
 * fields.
 */
const line = (changes: Partial<ReceiptLine>) =>
  ({ name: "Tee", qty: 1, price: 2, rebatePct: 0, ...changes }) as ReceiptLine;

test.each([
  { what: "a priced line", lines: [line({})], allowed: true },
  { what: "no line", lines: [], allowed: false },
  { what: "less than a euro", lines: [line({ price: 0.99 })], allowed: false },
  { what: "an unpriced line, which the checkout names", lines: [line({ price: null })], allowed: true },
  { what: "a cash deposit", lines: [line({ cashMovement: "deposit" })], allowed: false },
  { what: "a reader that is away", lines: [line({})], variant: "solo", allowed: false },
  { what: "a reader that is there", lines: [line({})], variant: "solo", isReady: true, allowed: true },
  { what: "no chosen reader", lines: [line({})], variant: "solo", reader: " ", isReady: true, allowed: false },
  { what: "nothing set up", lines: [line({})], reader: "", allowed: false },
  { what: "the phone's own reader", lines: [line({})], variant: "lite", reader: "", isReady: true, allowed: true },
])("card checkout with $what: $allowed", ({ lines, variant = null, reader = "r1", isReady = false, allowed }) => {
  // Both settings are written for every row, so none is left over from the row before.
  setSumUpCardVariant(variant);
  setSumUpReaderId(reader);
  expect(canCheckoutByCard({ lines }, isReady)).toBe(allowed);
});
