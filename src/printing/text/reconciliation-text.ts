/*
 * Produces the text of a day's closing and the HTML mail around it. buildReconciliationText writes
 * the report alone; buildReconciliationFullMonospaceText puts the receipts behind it, each built
 * by buildReceiptText. buildReconciliationEmailHtml takes finished text and only wraps it, so it
 * works with either.
 */
import { escapeHtml } from "../../base/escape-html";
import { getLocale } from "../../i18n";
import type { Receipt, ReconciliationReport } from "../../sales/types";
import { readLocalTime } from "./clock";
import { doubleRule } from "./columns";
import { buildReceiptText, type ReceiptTextOptions } from "./receipt-text";
import { buildReconciliationFields } from "./reconciliation-fields";
import { resolveReconciliationTemplate } from "./templates";
import { expandTemplateToLines } from "./text-lines";

/**
 * Payment and template come with each receipt, since they can differ from one to the next.
 */
export interface ReceiptTextEntry extends Pick<ReceiptTextOptions, "payment" | "template"> {
  receipt: Receipt;
}

interface ReportTextOptions {
  locale?: string;
  /** Missing: the built-in one. */
  template?: string;
}

export function buildReconciliationText(report: ReconciliationReport, options: ReportTextOptions = {}): string {
  const { locale = getLocale(), template } = options;
  const fields = buildReconciliationFields({ report, locale, readClock: readLocalTime });
  return `${expandTemplateToLines(resolveReconciliationTemplate(template), { fields }).join("\n")}\n`;
}

/** A day has hundreds of receipts, and the next customer may be waiting. */
const RECEIPTS_PER_TURN = 20;

/** The report, and behind it each of the day's receipts. */
export async function buildReconciliationFullMonospaceText(
  report: ReconciliationReport,
  entries: Iterable<ReceiptTextEntry>,
  options: ReportTextOptions & Pick<ReceiptTextOptions, "baseInfo" | "tseSettings" | "tseStatus"> = {},
): Promise<string> {
  // The report's template is taken out here, as receipts use the one of their entry. Without shop
  // details of its own, the call uses those in the report.
  const { template: _ofReport, baseInfo = report, ...shared } = options;
  const texts: string[] = [];
  for (const { receipt, payment, template } of entries) {
    texts.push(buildReceiptText(receipt, { ...shared, baseInfo, payment, template }).trimEnd());
    // A timer lets other waiting work run, which an already resolved promise would not. With 45
    // receipts there are two pauses, after the 20th and the 40th.
    if (texts.length % RECEIPTS_PER_TURN === 0) await new Promise((resolve) => setTimeout(resolve));
  }
  const pieces = texts.filter(Boolean).flatMap((text) => [doubleRule(), text]);
  const reportText = buildReconciliationText(report, options);
  // Each text lost its final line break, so the joined one gets exactly one again and no empty
  // line stands before a double rule.
  return pieces.length > 0 ? `${[reportText.trimEnd(), ...pieces].join("\n")}\n` : reportText;
}

/**
 * Font names stand in single quotes because the style attribute around them uses double ones.
 */
const INTRO_STYLE =
  "font-family:-apple-system,BlinkMacSystemFont,'Segoe UI',Roboto,Helvetica,Arial,sans-serif;font-size:14px;margin:0 0 14px;";
/**
 * The columns are made of blanks: they line up only in a monospaced font and with white space
 * kept.
 */
const TEXT_STYLE =
  "font-family:ui-monospace,SFMono-Regular,Menlo,Monaco,Consolas,'Liberation Mono','Courier New',monospace;font-size:13px;line-height:1.35;white-space:pre;margin:0;";

export function buildReconciliationEmailHtml({ intro = "", monospaceText = "" }): string {
  // An empty intro leaves no paragraph. Both texts are escaped, as a name with "<" or "&" would
  // otherwise be read as markup.
  const paragraph = intro && `<p style="${INTRO_STYLE}">${escapeHtml(intro)}</p>`;
  const text = `<pre style="${TEXT_STYLE}">${escapeHtml(monospaceText)}</pre>`;
  return `<!doctype html><html><body style="margin:16px;">${paragraph}${text}</body></html>`;
}
