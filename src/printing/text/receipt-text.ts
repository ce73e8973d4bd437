/*
 * Writes one receipt as plain text. buildReceiptText picks the template for a sale or a return,
 * fills it with the values from buildReceiptValues and has it expanded to lines.
 * buildReceiptTseBlock adds the TSE data as finished lines that never pass through the template,
 * so an edited template can't remove them.
 */
import { toText } from "../../base/values";
import { getLocale } from "../../i18n";
import type { CardPaymentDetails } from "../../payments/card-details";
import type { Receipt } from "../../sales/types";
import type { BaseInfoSettings } from "../../storage/settings/base-info";
import type { TseSettings } from "../../storage/settings/tse";
import type { TseStatus } from "../../tse/status";
import { readLocalTime } from "./clock";
import { chunkString, MONOSPACE_WIDTH, pairLine, rule, wrapPairLine } from "./columns";
import { buildReceiptValues } from "./receipt-fields";
import { resolveReceiptTemplate, resolveReturnReceiptTemplate } from "./templates";
import { expandTemplateToLines } from "./text-lines";
import { buildReceiptQrText } from "./tse-qr";

export interface ReceiptTextOptions {
  /** Missing: the till's own language. */
  locale?: string;
  /**
   * Without it the shop's fields stay blank, and fillTemplate leaves out the lines that hold
   * nothing else.
   */
  baseInfo?: Partial<BaseInfoSettings>;
  payment?: Partial<CardPaymentDetails> | null;
  /** Missing: the built-in one. */
  template?: string;
  /** These two stand in for what receipts of older versions don't keep themselves. */
  tseStatus?: Partial<TseStatus> | null;
  tseSettings?: Partial<TseSettings> | null;
}

/** The receipt in lines of 48 characters, as the mail of a day's closing carries it; its TSE data stand at the end. */
export function buildReceiptText(receipt: Receipt | null | undefined, options: ReceiptTextOptions = {}): string {
  // The full report drops empty texts, so a missing receipt leaves no gap there.
  if (!receipt) return "";
  const { locale = getLocale(), baseInfo = {}, payment } = options;
  // A negative total marks a return even if the receipt names no original.
  const isReturn = Boolean(receipt.returnOf?.trim()) || receipt.total < 0;
  const template = isReturn ? resolveReturnReceiptTemplate(options.template) : resolveReceiptTemplate(options.template);
  const values = buildReceiptValues({ receipt, payment, baseInfo, locale, readClock: readLocalTime });
  const tseLines = buildReceiptTseBlock(receipt, options);
  // The rule belongs to the TSE block and is missing along with it.
  const lines = [...expandTemplateToLines(template, values), ...(tseLines.length > 0 ? [rule(), ...tseLines] : [])];
  return `${lines.join("\n")}\n`;
}

function buildReceiptTseBlock(
  receipt: Receipt,
  { payment, tseStatus, tseSettings }: Pick<ReceiptTextOptions, "payment" | "tseStatus" | "tseSettings">,
): string[] {
  const { tseStart: start, tseFinish: finish, tseError } = receipt;
  // A value that is missing, empty or 0 gets no line. The receipt's own transaction number goes
  // before the one from the start record.
  const facts = [
    ["TSE Txn:", receipt.tseTransactionNumber ?? start?.transactionNumber],
    ["TSE Start:", start?.logTime],
    ["TSE Ende:", finish?.logTime],
    ["TSE Sig#:", finish?.signatureCounter],
  ].flatMap(([name, value]) => (value ? [pairLine(toText(name), toText(value))] : []));
  const serial = start?.serialNumber || tseStatus?.serial;
  // wrapPairLine joins its lines with a tag meant for templates, which nothing would read here any
  // more. The label takes 14 characters and a blank, so a serial of 64 is split into 33 and 31.
  if (serial) facts.push(...wrapPairLine("TSE Seriennr.:", serial).split("<BR>"));

  const qr = buildReceiptQrText(receipt, payment, {
    ...tseStatus,
    cashRegisterId: tseSettings?.cashRegisterId,
  });
  // The pieces of 48 characters give the QR code's content again when joined without the line
  // breaks.
  if ("text" in qr) return [...facts, "TSE QR:", ...chunkString(qr.text, MONOSPACE_WIDTH)];
  // The receipt's stored error is shown only if the QR text is missing for a reason other than a
  // failed build.
  const isIncomplete = qr.problem !== "buildFailed";
  return isIncomplete && tseError ? [...facts, ...chunkString(`TSE: ${tseError}`, MONOSPACE_WIDTH)] : facts;
}
