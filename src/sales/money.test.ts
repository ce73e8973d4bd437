/*
 * Holds the amounts on a receipt to one rule: what is shown, what cash is enough, what change is
 * given and how the total splits by tax rate agree to the cent, although prices are floating point
 * numbers. Fixed cases cover odd input and rounding traps; a property test then tries random
 * receipts, returns included.
 */
import fc from "fast-check";
import { describe, expect, test } from "vitest";
import { formatMoney } from "../i18n/index";
import {
  cashChange,
  divideGrossByTaxRate,
  firstUnpricedLineName,
  isCashEnough,
  isCheckoutTotalAllowed,
  normalizeLineQty,
  normalizeTaxRatePct,
  receiptActiveTaxRates,
  receiptLineTotal,
  receiptRebatePct,
  receiptTaxAmountForRate,
  receiptTotal,
  stepLineQty,
  toCents,
} from "./money";
import type { ReceiptLine } from "./types";

function line(fields: Partial<ReceiptLine>): ReceiptLine {
  return { id: "l", productId: null, name: "Tee", qty: 1, price: 1, taxRate: 19, rebatePct: 0, ...fields };
}

test("lines read their numbers leniently and clamp the rebate", () => {
  expect(receiptLineTotal(line({ qty: 2, price: 10, rebatePct: 150 }))).toBe(0);
  expect(receiptLineTotal(line({ qty: 2, price: 10, rebatePct: -5 }))).toBe(20);
  expect(receiptLineTotal(line({ qty: "2" as never, price: "1.5" as never }))).toBe(3);
  expect(receiptTaxAmountForRate([line({ price: 11.9 })], 19)).toBe(1.9);
  expect(receiptRebatePct([line({ qty: 3, price: 9.99, rebatePct: 10 })])).toBe(10);
  expect(firstUnpricedLineName({ lines: [line({}), line({ name: "A", price: null }), line({ price: null })] })).toBe(
    "A",
  );
});

test("tax rates are whole percent and only the reported ones are listed", () => {
  // 0.07 is read as a fraction and becomes 7, while 1 already means one percent; what isn't a
  // finite number becomes 0.
  expect([0.07, 1, 7.5, "19", "abc", Number.POSITIVE_INFINITY].map(normalizeTaxRatePct)).toEqual([7, 1, 8, 19, 0, 0]);
  expect(receiptActiveTaxRates([line({}), line({ taxRate: 16 }), line({ taxRate: 7, qty: 0 })])).toEqual([19]);
});

test("quantities step across zero", () => {
  // Stepping skips zero: 1 goes down to -1, and 0 counts as 1, so two steps up give 3.
  expect([stepLineQty(1, -1), stepLineQty(-1, 1), stepLineQty(0, 2), stepLineQty(5, 0)]).toEqual([-1, 1, 3, 5]);
  expect([0, "x", -2].map(normalizeLineQty)).toEqual([1, 1, -2]);
});

describe("whole cents", () => {
  // In floating point 3 * 1.1 is slightly above 3.3, so a bare comparison would refuse the exact
  // cash.
  test.each([
    [3 * 1.1, 3.3],
    [9.99 * 0.9, 8.99],
    [1.45 * 0.9, 1.3],
    [0.1 + 0.2, 0.3],
  ])("the amount shown for %d is enough cash and leaves no change", (total, shown) => {
    expect(formatMoney(total)).toBe(formatMoney(shown));
    expect(isCashEnough(total, shown)).toBe(true);
    expect(isCashEnough(total, shown - 0.01)).toBe(false);
    expect(cashChange(total, shown)).toBe(0);
  });

  test("refunds need no cash and pay the whole amount out", () => {
    expect(isCashEnough(-12.5, 0)).toBe(true);
    expect(isCashEnough(-12.5, -1)).toBe(false);
    expect(cashChange(-12.5, 0)).toBe(12.5);
  });

  test("a card payment of one euro passes however it was summed up", () => {
    // This sum is slightly below 1 in floating point.
    expect(isCheckoutTotalAllowed(0.7 + 0.2 + 0.1)).toBe(true);
    expect(isCheckoutTotalAllowed(0.99)).toBe(false);
    expect(isCheckoutTotalAllowed(undefined)).toBe(false);
  });

  test("given less change is the total as it is shown, and so are the parts of the tax rates", () => {
    const lines = fc.array(
      fc.record({
        qty: fc.integer({ min: -9, max: 9 }),
        price: fc.integer({ min: 0, max: 99999 }).map((cents) => cents / 100),
        rebatePct: fc.integer({ min: 0, max: 100 }),
        taxRate: fc.constantFrom(0, 7, 19, 0.07, 0.19, 16),
      }),
      { maxLength: 12 },
    );
    fc.assert(
      fc.property(lines, fc.integer({ min: 0, max: 100000 }), (fields, extraCents) => {
        const receipt = { lines: fields.map(line) };
        const total = receiptTotal(receipt);
        // Adding 0 turns a -0 into 0, which toBe tells apart.
        const shown = Number(total.toFixed(2)) + 0;
        // A refund can make the sum negative, and negative cash is refused: -500 + 200 cents gives
        // 0.
        const given = Math.max(0, Math.round(shown * 100) + extraCents) / 100;
        expect(isCashEnough(total, given)).toBe(true);
        // With 3.30 due and 5.00 given, the change is 1.70, and 500 - 170 leaves 330.
        expect(toCents(given) - toCents(cashChange(total, given))).toBe(Math.round(shown * 100));

        const parts = divideGrossByTaxRate(receipt.lines);
        expect([...parts.values()].reduce((sum, cents) => sum + cents, 0)).toBe(toCents(total));
        for (const [rate, cents] of parts) {
          const atRate = receipt.lines.filter((entry) => normalizeTaxRatePct(entry.taxRate) === rate);
          // Whole cents that add up to the total may leave a part off its own exact sum, but by
          // less than one cent.
          expect(Math.abs(cents - receiptTotal({ lines: atRate }) * 100)).toBeLessThan(1);
        }
        const returned = receipt.lines.map((entry) => ({ ...entry, qty: -entry.qty }));
        // 0 - cents keeps a zero part at 0, where -cents would give -0 and fail toEqual.
        expect([...divideGrossByTaxRate(returned)]).toEqual([...parts].map(([rate, cents]) => [rate, 0 - cents]));
      }),
    );
  });
});
