/*
 * Checks the printed forms as plain text, from the template markup up to a whole closing with its
 * receipts. Small factories supply a valid receipt and line, and a test overrides just the values
 * it is about. Most expectations are exact strings 48 characters wide, so a change of padding,
 * rounding or line breaks shows up here. The time zone is fixed before each test because the forms
 * print local times from UTC timestamps.
 */
import { beforeEach, expect, test, vi } from "vitest";
import type { Receipt, ReceiptLine, ReconciliationReport } from "../../sales/types";
import type { Fields } from "./markup";
import { buildReceiptText } from "./receipt-text";
import { buildReconciliationEmailHtml, buildReconciliationFullMonospaceText } from "./reconciliation-text";
import { DEFAULT_RECEIPT_TEMPLATE, normalizeTemplateForStorage, resolveReceiptTemplate } from "./templates";
import { expandTemplateToLines } from "./text-lines";

// The night in which the clocks go forward lies between some closings.
beforeEach(() => void vi.stubEnv("TZ", "Europe/Berlin"));

/**
 * The defaults come to 3,00 gross at 7% tax, the amount that the shorter tests look for. Overrides
 * are spread last, so they win.
 */
const line = (values: Partial<ReceiptLine>): ReceiptLine => ({
  id: "1",
  productId: null,
  name: "Tee",
  qty: 1,
  price: 3,
  taxRate: 7,
  rebatePct: 0,
  ...values,
});

/**
 * A paid cash receipt with no signature data. Its completion at 13:05 UTC prints as 15:05, Berlin
 * summer time. `total` stays at 3 when a test replaces the lines, so a test that does so shows
 * whether a sum comes from the lines.
 */
const receipt = (values: Partial<Receipt>): Receipt => ({
  id: "R-00042",
  status: "paid",
  currency: "EUR",
  total: 3,
  lines: [line({})],
  createdAt: "2026-07-20T13:00:00.000Z",
  completedAt: "2026-07-20T13:05:00.000Z",
  paymentMethod: "cash",
  cashGiven: 20,
  cashChange: 17,
  returnOf: null,
  reconciliationId: null,
  customerNumber: null,
  externalOrderNumber: null,
  synced: false,
  tseTransactionNumber: null,
  tseStart: null,
  tseFinish: null,
  tseContext: null,
  tseError: null,
  ...values,
});

/**
 * Handed over with every receipt in the table of payment cases. Its details may appear only where
 * the receipt itself was paid by card.
 */
const failedCard = { transactionCode: "TX9", cardType: "VISA", cardLast4: "1234", entryMode: "CUSTOMER_ENTRY" };

test("a cash receipt in the columns of the default template", () => {
  // The amounts are 2 × 3 less 12.5% = 5.25, 0.5 × 3 less 10% = 1.35, and -1 × 0.25 = -0.25,
  // together 6.35. The names hold a line break and a placeholder that must stay text, an umlaut
  // made of two characters that must count as one column, and a blank that is replaced by
  // "Artikel".
  const lines = [
    line({ name: "Karte\r\n$total$", qty: 2, rebatePct: 12.5 }),
    line({ name: "Ku\u0308rbiskernbrötchen mit besonders viel Salz", qty: 0.5, taxRate: 19, rebatePct: 10 }),
    line({ name: " ", qty: -1, price: 0.25 }),
  ];
  const place = { address: "Hauptstr. 1", zip: "10115", city: "Berlin" };
  const baseInfo = { company: "Laden GmbH", locationName: "Laden Mitte", ...place };
  // "TSE: " takes 5 of the 48 columns, so 43 of the 50 characters fit beside it and 7 move to the
  // next line.
  const text = buildReceiptText(receipt({ lines, customerNumber: "K-7", tseError: "x".repeat(50) }), { baseInfo });
  // The tax rows are worked out from the gross sum of each rate: 5.25 - 0.25 = 5.00 at 7% gives
  // 4.67 net and 0.33 tax, and 1.35 at 19% gives 1.13 and 0.22.
  expect(text.split("\n")).toEqual([
    "                   KASSENBON",
    "",
    "",
    "Kd-Nr. K-7                                €  St",
    "",
    "2x Karte $total$ −12,5%                5,25   7%",
    "0.5x Kürbiskernbrötchen mit be −10%    1,35  19%",
    "-1x Artikel                           -0,25   7%",
    "------------------------------------------------",
    "SUMME                                  6,35    €",
    "================================================",
    "Barzahlung",
    "Gegeben: 20,00  Zurück: 17,00",
    "================================================",
    "St           Netto      Steuer      Brutto",
    "7%            4,67        0,33        5,00",
    "19%           1,13        0,22        1,35",
    "Gesamt        5,80        0,55        6,35",
    "",
    "Bon# R-00042",
    "Datum: 20.07.2026 15:05",
    "Laden GmbH",
    "Filiale: Laden Mitte",
    "Hauptstr. 1, 10115 Berlin",
    "",
    "------------------------------------------------",
    `TSE: ${"x".repeat(43)}`,
    "xxxxxxx",
    "",
  ]);
});

test("characters that nobody sees leave no gap and no column out of place", () => {
  const print = (name: string, company: string) =>
    buildReceiptText(receipt({ lines: [line({ name })] }), { baseInfo: { company } });
  // Comparing with the print of the clean names also checks the padding: an invisible character
  // that was still counted would shift the price column.
  expect(print("Gold\u00adbären\u200b, 1\u2060\ufeff kg", "Laden\u200e am\u00ad Markt\u001d")).toBe(
    print("Goldbären, 1 kg", "Laden am Markt"),
  );
});

test.each<[string, object, string[]]>([
  ["nothing", {}, []],
  ["the town", { city: "Ulm" }, ["Ulm"]],
  ["the street", { address: "Weg 1, Hof" }, ["Weg 1, Hof"]],
  ["street and tax number", { address: "Weg 1", revenueTaxId: "12/3" }, ["Weg 1", "12/3"]],
])("of the shop's data only %s is known: no empty lines, labels and commas", (_name, baseInfo, shopLines) => {
  const text = buildReceiptText(receipt({}), { baseInfo });
  // Whatever follows the date line is compared as a whole. With no shop data a single blank line
  // remains there, and a comma inside the street is kept.
  expect(text.split("Datum: 20.07.2026 15:05\n")[1]).toBe([...shopLines, "", ""].join("\n"));
});

// No shop data are passed, so location, register name and tax number are blank. A label or comma
// that belongs to a blank value goes with it, and a line left with nothing disappears. In the
// fourth case centring outlasts the line break: (48 - 4) / 2 = 22 spaces stand before "3,00".
test.each([
  ["$receipt_no$, $date$ $location$<BR>", ["R-00042, 20.07.2026"]],
  ["$branch_label$ $location$, $receipt_no_label$ $receipt_no$<BR>", ["Filiale: Bon# R-00042"]],
  ["$customer$\n<position>$pos_name$<BR></position>$location$<BR>$total$", ["1x Tee", "3,00"]],
  ["<C>Filiale $location$<BR>$total$", [`${" ".repeat(22)}3,00`]],
  ["$total$ $taxId$<TSEQR/>$taxId$<TSEQR/>$currency$", ["3,00", "", "€"]],
])("in the shop's own template %j, blank shop data take nothing else along", (template, lines) => {
  expect(buildReceiptText(receipt({}), { template })).toBe([...lines, ""].join("\n"));
});

// Each row gives the receipt's changes, then the parts that must be printed and those that must
// not. The card case keeps the default `cashGiven` of 20, which must not bring up the line for
// cash given.
test.each<[string, Partial<Receipt>, string[], string[]]>([
  [
    "an invoice is open, whatever card failed before",
    { paymentMethod: "invoice" },
    [
      "Rechnung",
      "GEZAHLT                                0,00    €",
      "OFFEN                                  3,00    €",
    ],
    ["Txn TX9", "3,00        "],
  ],
  ["cash after a failed card", { cashGiven: null, cashChange: null }, ["Barzahlung"], ["TX9"]],
  [
    "a card payment",
    { paymentMethod: "card" },
    ["Kartenzahlung\nTxn TX9\nVISA •••• 1234\nCustomer Entry\n="],
    ["Gegeben"],
  ],
  ["a cancelled receipt", { status: "cancelled" }, ["                     STORNO\n\n"], []],
  ["a return", { returnOf: "R-1" }, ["               Retoure zu #R-1\n\n"], []],
  ["another currency", { currency: "chf" }, ["3,00  CHF"], ["€"]],
])("%s", (_name, values, present, absent) => {
  const text = buildReceiptText(receipt(values), { payment: failedCard });
  for (const part of present) expect(text).toContain(part);
  for (const part of absent) expect(text).not.toContain(part);
});

test("the template decides what is a line, and what is a tag", () => {
  const fields = { name: "a\n\nb", bold: "<B>x</B>", trap: "$name$" };
  const expand = (template: string) => expandTemplateToLines(template, { fields });
  // An empty line inside a value is dropped, an unknown field is filled with nothing, and tags
  // inside a value are obeyed. A lower-case `<br>` and `$5` are plain text.
  expect(expand("$name$<BR>$none$<br>$5 $bold$")).toEqual(["a", "b", "<br>$5 x"]);
  // A value that looks like a placeholder is not filled a second time, or a product name could
  // pull in other fields. The discount block has no rows here and vanishes with its content.
  expect(expand("1<COPY>2</COPY><discount>3<BR></discount>$trap$")).toEqual(["12$name$"]);
  // The two breaks before "h" leave one blank line, and the two after it leave none.
  expect(expand("<F2><BR></F2><BR><H2>h<BR><BR></H2>")).toEqual(["", "h"]);
  // Left and right share a line of 1 + 46 + 1 characters. The closing tag of the centred part ends
  // its line, and a right part without text adds no line.
  expect(expand("l<R>r</R><BR><C>c<BR></C>z<R>")).toEqual([`l${" ".repeat(46)}r`, `${" ".repeat(23)}c`, "z"]);
  const blocks: Record<string, Fields[]> = { position: [{ name: "1" }, { trap: "2" }] };
  // A row's own fields go before the general ones: the first row lacks `trap` and the second lacks
  // `name`, so each takes that value from `fields`. An opening tag without its end is printed as
  // it stands.
  const repeated = expandTemplateToLines("<POSITION>$name$$trap$<BR></POSITION><position>", { fields, blocks });
  expect(repeated).toEqual(["1$name$", "a", "b2", "<position>"]);
});

test("only a template that differs from the built-in one is stored", () => {
  const stored = (text: string) => normalizeTemplateForStorage(text, DEFAULT_RECEIPT_TEMPLATE);
  // Line endings and trailing blanks don't count as a difference. The empty string stands for the
  // built-in template, which a blank stored text also resolves to.
  expect(stored(`${DEFAULT_RECEIPT_TEMPLATE.replaceAll("\n", "\r\n")} \n\n`)).toBe("");
  expect(stored("\n x \r\ny ")).toBe("\n x \ny");
  expect(resolveReceiptTemplate("\n x \n")).toBe("x");
  expect(resolveReceiptTemplate(" \n")).toBe(DEFAULT_RECEIPT_TEMPLATE);
});

test("a closing's text, its receipts behind it, and the page that carries it", async () => {
  // Berlin goes from UTC+1 to UTC+2 at 01:00 UTC on 29 March 2026. So 23:30 UTC the evening before
  // prints as 00:30, but 01:05 UTC as 03:05. The cast allows sums to be left out, and these print
  // as 0,00.
  const report = {
    reconciliation: { id: 12, createdAt: "2026-03-29T20:00:00.000Z" },
    previousReconciliation: { id: 11, createdAt: "2026-03-28T23:30:00.000Z" },
    currency: "EUR",
    company: "Test GmbH",
    locationName: "Mitte",
    revenueTaxId: "",
    cashRegisterId: " ",
    serial: "7a3f9c2e".repeat(8),
    firstReceipt: receipt({ id: "R-41", completedAt: "2026-03-29T01:05:00.000Z" }),
    lastReceipt: receipt({}),
    salesCount: 2941,
    returnsCount: 2,
    cancelled: [{ id: "R-1234567890", reason: "", gross: 10 }],
    taxRows: [{ rate: 19, net: 250, tax: 47.5, gross: 297.5 }],
    paymentTotals: { cash: 210.5, card: 0 },
    paymentTotal: 210.5,
  } as unknown as ReconciliationReport;
  const text = await buildReconciliationFullMonospaceText(report, [
    { receipt: receipt({ lines: [line({ name: "A&<b>" })] }) },
  ]);
  for (const part of [
    "Kasse:                                         —\n",
    `Seriennr.: ${report.serial.slice(0, 37)}\n${report.serial.slice(37)}\nLetzter Bericht: #11`,
    "29.03.2026, 00:30\n",
    "29.03.2026, 03:05\n",
    "29.03.2026, 22:00\n",
    "2941 Verkäufe                               0,00\n",
    "-2  Retouren                                0,00\n",
    "#R-1234567890                              10,00\n\nBargeldbestand",
    "19%         250,00       47,50      297,50\n",
    "BAR                                       210,50\nGesamt                                    210,50\n=",
    "================================================\n                   KASSENBON",
    "Filiale: Mitte\n",
  ]) {
    expect(text).toContain(part);
  }
  // A payment method with a total of 0 gets no line.
  expect(text).not.toContain("KARTE");
  const html = buildReconciliationEmailHtml({ monospaceText: text });
  expect(html).toContain("1x A&amp;&lt;b&gt;");
  expect(html).not.toContain("<p ");
});
