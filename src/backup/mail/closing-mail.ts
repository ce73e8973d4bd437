/*
 * Mails a closing as text and HTML, with a picture, a CSV file and a text file attached. The
 * report and its receipts are read side by side, then rendered, then sent; the closing's parcel is
 * settled last. Mailing the latest closing only looks up its id and takes the same path.
 */
import { base64ToBytes } from "../../base/bytes";
import { formatDateTime, getLocale, t } from "../../i18n";
import { getSumUpTransactionForReceipt } from "../../payments/transaction-store";
import {
  buildReconciliationRenderRequest,
  getPaidReceiptTemplateFor,
  getStoredReconciliationTemplate,
  renderReconciliation,
} from "../../printing/receipt-render";
import {
  buildReconciliationEmailHtml,
  buildReconciliationFullMonospaceText,
  type ReceiptTextEntry,
} from "../../printing/text/reconciliation-text";
import {
  buildReconciliationReport,
  getLastReconciliation,
  listReceiptsForReconciliation,
  settleParcel,
} from "../../sales/reconciliation";
import type { Receipt, Reconciliation } from "../../sales/types";
import { getBaseInfoSettings } from "../../storage/settings/base-info";
import { getEmailSettings } from "../../storage/settings/email";
import { getTseSettings } from "../../storage/settings/tse";
import { getTseStatus } from "../../tse/service";
import { buildReconciliationCsv } from "./closing-csv";
import { isReconciliationEmailConfigured, sendEmail, smtpConfigFromSettings, textAttachment } from "./delivery";

/** False: nobody is to receive closings. */
export async function sendReconciliationEmail(reconciliationId: number | string): Promise<boolean> {
  if (!isReconciliationEmailConfigured()) return false;
  const [report, receipts] = await Promise.all([
    buildReconciliationReport(reconciliationId),
    // The closing's figures are worth a mail without them.
    listReceiptsForReconciliation(reconciliationId).catch((error): Receipt[] => {
      console.error(`[Backup] Receipts of closing ${reconciliationId} not read:`, error);
      return [];
    }),
  ]);
  // Missing receipts leave a mail with less in it, but without a report there is nothing to send,
  // so the caller gets an error instead of false.
  if (!report) throw new Error("missing reconciliation report");
  const { id, createdAt } = report.reconciliation;
  const picture = await renderReconciliation(buildReconciliationRenderRequest(report));
  // The receipts come from a generator: each one's payment and template are looked up only when
  // the text asks for it, and it can be gone through only once.
  const monospaceText = await buildReconciliationFullMonospaceText(report, describeReceipts(receipts), {
    locale: getLocale(),
    template: getStoredReconciliationTemplate(),
    baseInfo: getBaseInfoSettings(),
    tseSettings: getTseSettings(),
    tseStatus: getTseStatus(),
  });
  const intro = t("email.reconciliationBody", { id, createdAt: formatDateTime(new Date(createdAt), getLocale()) });
  const settings = getEmailSettings();
  const name = `reconciliation-${id}`;
  // The picture arrives as a data URL, and its bytes are the base64 after the first comma:
  // "data:image/png;base64,iVBO" leaves "iVBO".
  await sendEmail({
    smtp: smtpConfigFromSettings(settings),
    to: settings.reconciliationEmailReceiver.trim(),
    subject: t("email.reconciliationSubject", { id }),
    text: `${intro}\n\n${monospaceText}`,
    html: buildReconciliationEmailHtml({ intro, monospaceText }),
    attachments: [
      {
        filename: `${name}.png`,
        mimeType: "image/png",
        content: base64ToBytes(picture.dataUrl.slice(picture.dataUrl.indexOf(",") + 1)),
      },
      textAttachment(`${name}.csv`, buildReconciliationCsv(report), "text/csv"),
      textAttachment(`${name}.txt`, monospaceText),
    ],
  });
  // Must come after the sending: a mail that fails throws before this line, so the report isn't
  // settled here. If settling itself fails, the mail is already out, and calling again sends it a
  // second time.
  await settleParcel(id, "report");
  return true;
}

/**
 * Throws where the method above would answer false, as that answer isn't looked at here.
 */
export async function sendLastReconciliationEmail(): Promise<Reconciliation> {
  if (!isReconciliationEmailConfigured()) throw new Error(t("email.reconciliationNotConfigured"));
  const last = await getLastReconciliation();
  if (!last) throw new Error(t("email.noReconciliationYet"));
  await sendReconciliationEmail(last.id);
  return last;
}

/**
 * Sorts a copy, so the caller's list keeps its order.
 */
function* describeReceipts(receipts: readonly Receipt[]): Generator<ReceiptTextEntry> {
  for (const receipt of receipts.toSorted(byCompletion)) {
    yield { receipt, payment: findCardPayment(receipt), template: getPaidReceiptTemplateFor(receipt) };
  }
}

/**
 * Compares time and id as one text, so at equal times id "10" comes before "9". It never answers 0
 * and thus relies on ids being distinct.
 */
function byCompletion(a: Receipt, b: Receipt): number {
  const [first, second] = [a, b].map(({ completedAt, createdAt, id }) => `${completedAt || createdAt} ${id}`);
  return first! < second! ? -1 : 1;
}

/**
 * A lookup that throws costs the mail only the card details of this receipt.
 */
function findCardPayment(receipt: Receipt) {
  if (receipt.paymentMethod !== "card") return null;
  try {
    return getSumUpTransactionForReceipt(receipt.id);
  } catch {
    return null;
  }
}
