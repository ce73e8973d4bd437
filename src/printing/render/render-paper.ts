import { errorMessage } from "../../base/values";
import { tFor } from "../../i18n";
import type { CardPaymentDetails } from "../../payments/card-details";
import type { BaseInfoSettings } from "../../storage/settings/base-info";
import { createLocalClock, readLocalTime } from "../text/clock";
import { fillTemplate, type MarkupLine, QR_CODE, readMarkup } from "../text/markup";
import { buildReceiptValues, type PrintedReceipt } from "../text/receipt-fields";
import { buildReconciliationFields, type PrintedReport } from "../text/reconciliation-fields";
import { buildReceiptQrText, type TseFallback } from "../text/tse-qr";
import { drawPaper } from "./paper";
import { createQrCode, type QrCode } from "./qr-code";

/** Five centimetres on paper: a phone reads each module, and the code doesn't outgrow the goods. */
const MAX_QR_CODE_SIDE = 400;
const LONG_PAPER = 2000;

type PrintedBaseInfo = Pick<
  BaseInfoSettings,
  "company" | "locationName" | "address" | "zip" | "city" | "currency" | "revenueTaxId"
>;

/** Plain data: it may travel to another till, which renders it without asking back. */
export interface ReceiptRenderRequest {
  locale: string;
  /** Minutes east of UTC. */
  utcOffsetMinutes: number;
  receipt: PrintedReceipt | null;
  payment: CardPaymentDetails | null;
  template: string;
  baseInfo: PrintedBaseInfo;
  tse: TseFallback;
}

export interface ReconciliationRenderRequest {
  locale: string;
  report: PrintedReport;
  template: string;
}

export interface ReceiptRenderResult {
  /** PNG. */
  dataUrl: string;
  width: number;
  height: number;
  /** "ok", or what is wrong with the fiscal QR code. */
  tseQrStatus?: string;
}

/** Draws what the request holds; nothing is read from this till. */
export async function renderPaidReceipt(request: ReceiptRenderRequest): Promise<ReceiptRenderResult> {
  const { receipt, payment, baseInfo, locale, template } = request;
  const readClock = createLocalClock(request.utcOffsetMinutes);
  const values = buildReceiptValues({ receipt: receipt ?? {}, payment, baseInfo, locale, readClock });
  const lines = readMarkup(fillTemplate(template, values));
  const { qrCode, status } = createFiscalQrCode(request, lines.includes(QR_CODE));
  return { ...(await drawToPng(lines, qrCode)), tseQrStatus: status };
}

export async function renderReconciliation(request: ReconciliationRenderRequest): Promise<ReceiptRenderResult> {
  const { report, locale, template } = request;
  const fields = buildReconciliationFields({ report, locale, readClock: readLocalTime });
  return drawToPng(readMarkup(fillTemplate(template, { fields })), null);
}

async function drawToPng(lines: (MarkupLine | typeof QR_CODE)[], qrCode: QrCode | null): Promise<ReceiptRenderResult> {
  const raster = drawPaper(lines, qrCode);
  // The picture of a long receipt is packed in a task of its own: a press or a scan gets through in between.
  if (raster.height > LONG_PAPER) await new Promise((resolve) => setTimeout(resolve));
  return { dataUrl: raster.toDataUrl(), width: raster.width, height: raster.height };
}

function createFiscalQrCode(
  { receipt, payment, locale, tse }: ReceiptRenderRequest,
  hasPlace: boolean,
): { qrCode: QrCode | null; status: string } {
  const fail = (problem: string, message?: string) => ({
    qrCode: null,
    status: tFor(locale, `print.tseQr.${problem}`, { message }),
  });
  if (!hasPlace) return fail("missingPlaceholder");
  if (!receipt?.id) return fail("missingReceiptId");
  const built = buildReceiptQrText(receipt, payment, tse);
  if ("problem" in built) return fail(built.problem, built.message);
  try {
    return { qrCode: createQrCode(built.text, MAX_QR_CODE_SIDE), status: "ok" };
  } catch (error) {
    return fail("renderFailed", errorMessage(error));
  }
}
