/*
 * Supplies made-up data for template previews and sends it through the same renderers as the rest
 * of the printing code. createReceipt fills in the fields that the two sample receipts share, and
 * buildSampleRequest wraps one of them in a full render request. renderTemplateSample is the entry
 * point: it takes the kind and the template text, then picks the receipt or the reconciliation
 * path. The samples are module constants shared by all calls, so nothing may change them in place.
 */
import { getLocale } from "../../i18n";
import {
  type ReceiptRenderRequest,
  type ReceiptRenderResult,
  renderPaidReceipt,
  renderReconciliation,
} from "../render/render-paper";
import type { PrintedReceipt } from "../text/receipt-fields";
import type { PrintedReport } from "../text/reconciliation-fields";

/** Display data only: the figures don't follow from each other. Times without a zone show as they are. */
export type TemplateKind = "receipt" | "return" | "reconciliation";

const BASE_INFO = {
  company: "Test GmbH",
  locationName: "Laden Mitte",
  address: "Hauptstr. 1",
  zip: "10115",
  city: "Berlin",
  revenueTaxId: "DE123456789",
  currency: "EUR",
};

const TSE_CONTEXT = {
  clientId: "Kasse-1",
  processData: "Beleg^9.10_19.00_0.00_0.00_0.00^9.10:Bar",
  publicKey: `04${"5e".repeat(64)}`,
  algorithm: "ecdsa-plain-SHA256",
  timeFormat: "utcTime",
  signingTimeFormat: "utcTime",
};

/**
 * Takes the time to the minute and appends the seconds itself, so completedAt must end in hours
 * and minutes. For 42 and "2026-07-20T14:30" the id is "R-00042", the start is logged at
 * 14:30:00.000 with counter "42", and the finish at 14:30:05.000 with counter "43". The given
 * receipt is spread last, so its fields win over these defaults.
 */
function createReceipt(number: number, completedAt: string, receipt: PrintedReceipt): PrintedReceipt {
  return {
    id: `R-${String(number).padStart(5, "0")}`,
    status: "paid",
    currency: BASE_INFO.currency,
    paymentMethod: "cash",
    completedAt: `${completedAt}:00`,
    tseTransactionNumber: String(number),
    tseStart: {
      transactionNumber: String(number),
      signatureCounter: String(number),
      signatureValue: "cHJldmlldy1zdGFydC1zaWc=",
      logTime: `${completedAt}:00.000`,
      serialNumber: "TSE-PREVIEW-001",
    },
    tseFinish: {
      signatureCounter: String(number + 1),
      signatureValue: "cHJldmlldy1maW5pc2gtc2ln",
      logTime: `${completedAt}:05.000`,
      processType: "Kassenbeleg-V1",
    },
    tseContext: TSE_CONTEXT,
    ...receipt,
  };
}

const COFFEE = { id: "1", productId: null, name: "Kaffee", qty: 2, price: 3.5, taxRate: 19, rebatePct: 0 };
const CROISSANT = { id: "2", productId: null, name: "Croissant", qty: 1, price: 2.8, taxRate: 7, rebatePct: 10 };

/**
 * The return refers to "R-00042", the id that createReceipt makes from 42; changing that number
 * means changing returnOf too. Its single line takes back one of the two coffees, hence the
 * quantity of -1.
 */
const RECEIPTS: Record<Exclude<TemplateKind, "reconciliation">, PrintedReceipt> = {
  receipt: createReceipt(42, "2026-07-20T14:30", {
    customerNumber: "K-1005",
    externalOrderNumber: "WA-2026-0003",
    cashGiven: 20,
    cashChange: 5.5,
    lines: [COFFEE, CROISSANT],
  }),
  return: createReceipt(55, "2026-07-20T16:05", { returnOf: "R-00042", lines: [{ ...COFFEE, qty: -1 }] }),
};

/**
 * Nothing computes these figures, so one that is repeated has to be changed in each place: 361.3
 * is grossTotal and paymentTotal, and also the sum of the tax rows' gross, 297.5 + 63.8.
 */
const REPORT: PrintedReport = {
  ...BASE_INFO,
  reconciliation: { id: 12, createdAt: "2026-07-20T18:00:00" },
  previousReconciliation: { id: 11, createdAt: "2026-07-19T18:05:00" },
  cashRegisterId: "Kasse-1",
  serial: "TSE-7A3F9C2E1B8D4F6A0C5E9B2D7F1A3C6E8B0D4F7A2C5E9B1D6F0A3C7E2B5D8F1A4C6",
  firstReceipt: { id: "R-00040", completedAt: "2026-07-20T09:01:00" },
  lastReceipt: { id: "R-00055", completedAt: "2026-07-20T16:05:00" },
  salesCount: 14,
  salesNet: 312.4,
  salesGross: 364.8,
  returnsCount: 1,
  returnsNet: -3.5,
  returnsGross: -3.5,
  netTotal: 308.9,
  taxTotal: 52.4,
  grossTotal: 361.3,
  cancelled: [{ id: "R-00047", reason: "Kunde weg", gross: 10 }],
  cashBalanceOld: 100,
  cashGross: 210.5,
  deposits: 0,
  depositsCount: 0,
  withdrawals: 50,
  withdrawalsCount: 1,
  nonCashChange: 0,
  tips: 4.5,
  cashBalance: 265,
  cashCounted: 264.5,
  cashDifference: -0.5,
  cashBalanceNew: 264.5,
  taxRows: [
    { rate: 19, net: 250, tax: 47.5, gross: 297.5 },
    { rate: 7, net: 58.9, tax: 4.9, gross: 63.8 },
  ],
  paymentTotals: { cash: 210.5, card: 150.8 },
  paymentTotal: 361.3,
};

export function buildSampleRequest(
  kind: Exclude<TemplateKind, "reconciliation">,
  template: string,
): ReceiptRenderRequest {
  // The locale is read on each call, so a preview follows the current language. The register id
  // repeats the client id, "Kasse-1".
  return {
    locale: getLocale(),
    utcOffsetMinutes: 0,
    template,
    receipt: RECEIPTS[kind],
    payment: null,
    baseInfo: BASE_INFO,
    tse: { ...TSE_CONTEXT, cashRegisterId: TSE_CONTEXT.clientId },
  };
}

/** The template as it stands in its editor, an empty one too. */
export function renderTemplateSample(kind: TemplateKind, template: string): Promise<ReceiptRenderResult> {
  // This check also narrows the type: past it, only the reconciliation is left, which needs a
  // report instead of a receipt.
  if (kind !== "reconciliation") return renderPaidReceipt(buildSampleRequest(kind, template));
  return renderReconciliation({ locale: getLocale(), template, report: REPORT });
}
