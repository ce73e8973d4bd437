/*
 * Pins the exact text a receipt is signed with: five gross sums by tax slot, the total and the
 * payment word. The table feeds receipt lines through `buildReceiptProcessData`; two more tests
 * cover cancelled receipts and the rounding of single amounts.
 */
import { expect, test } from "vitest";
import type { PaymentMethod, ReceiptLine } from "../sales/types";
import { buildInvoiceReceiptProcessData, buildReceiptProcessData, formatProcessAmount } from "./process-data";

function line(qty: number, price: number, taxRate: number, rebatePct = 0): ReceiptLine {
  return { id: "line", productId: null, name: "", qty, price, taxRate, rebatePct };
}

// The rebate row shows why the slots can't be rounded one by one: 0.45 less 10 % is 0.405 in both,
// which would give 0.41 + 0.41 = 0.82, while the receipt totals 0.81. One slot gets 0.40 instead.
test.each<[string, ReceiptLine[], PaymentMethod, string]>([
  ["sale", [line(2, 10, 19), line(1, 5, 7, 10)], "cash", "Beleg^20.00_4.50_0.00_0.00_0.00^24.50:Bar"],
  ["card", [line(2, 10, 0.19)], "card", "Beleg^20.00_0.00_0.00_0.00_0.00^20.00:Unbar"],
  [
    "rare rates",
    [line(1, 1, 10.7), line(1, 2, 5.5), line(1, 4, 16)],
    "cash",
    "Beleg^0.00_0.00_1.00_2.00_4.00^7.00:Bar",
  ],
  ["return", [line(-1, 20, 19)], "cash", "Beleg^-20.00_0.00_0.00_0.00_0.00^-20.00:Bar"],
  [
    "rebate that ends on half cents",
    [line(1, 0.45, 19, 10), line(1, 0.45, 7, 10)],
    "cash",
    "Beleg^0.41_0.40_0.00_0.00_0.00^0.81:Bar",
  ],
  ["no lines", [], "cash", "Beleg^0.00_0.00_0.00_0.00_0.00^0.00:Bar"],
  ["invoice", [line(1, 10, 19)], "invoice", "Beleg^0.00_0.00_0.00_0.00_0.00^0.00:Unbar"],
])("processData of a %s", (_name, lines, paymentClass, expected) => {
  expect(buildReceiptProcessData({ status: "paid", lines }, paymentClass)).toBe(expected);
});

test("a cancelled receipt signs zeros in cash, however it was to be paid", () => {
  const receipt = { status: "cancelled" as const, lines: [line(1, 10, 19)] };
  expect(buildReceiptProcessData(receipt, "invoice")).toBe("Beleg^0.00_0.00_0.00_0.00_0.00^0.00:Bar");
  expect(buildInvoiceReceiptProcessData()).toBe("Beleg^0.00_0.00_0.00_0.00_0.00^0.00:Unbar");
});

// Text that is no number counts as zero, and half cents round away from zero.
test("amounts that round to nothing carry no sign", () => {
  expect(["x", -0.001, -0, 0.125, -0.125, 1234.5].map(formatProcessAmount)).toEqual([
    "0.00",
    "0.00",
    "0.00",
    "0.13",
    "-0.13",
    "1234.50",
  ]);
});
