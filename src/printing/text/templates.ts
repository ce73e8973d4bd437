/*
 * Holds the built-in templates and decides between them and the shop's edited ones. What is stored
 * is either an edited text or an empty one, and the resolve functions turn the empty one into the
 * built-in template when it is needed. normalizeTemplateForStorage is their counterpart for
 * saving. Line breaks in the template source mean nothing to fillTemplate, which removes them;
 * printed lines end at their tags.
 */
import { getPrinterSettings } from "../../storage/settings/printer";

/** With the shop's full name and address, as the law (KassenSichV, § 6) asks of every receipt. */
export const DEFAULT_RECEIPT_TEMPLATE = `<C><H2>$receipt_heading$</H2><BR>
</C>$return_note$<BR>
<L>$customer_no_line$</L><R>$currency$  St <BR></R>
$order_no_line$<BR>
<position>$pos_name$$pos_total$ $pos_tax$<BR></position>
------------------------------------------------<BR>
<B><H2>$sum_label$$sum_right$</H2><BR>
</B>================================================<BR>
$payment_method$<BR>
<F2>$payment_info$</F2><BR>
================================================<BR><F2>
$tax_table_header$<BR>
<taxrows>$tax_row$<BR></taxrows>
$tax_total_row$<BR>
</F2>
<BR>
$receipt_no_label$ $receipt_no$<BR>
$date_label$ $date$ $time$<BR>
$customer$<BR>
$branch_label$ $location$<BR>
$address$, $zip$ $city$<BR>
$taxId$<BR>
<TSEQR/>`;

/**
 * With the built-in text, a return differs from a sale only by its values, such as the note under
 * the heading.
 */
export const DEFAULT_RETURN_RECEIPT_TEMPLATE = DEFAULT_RECEIPT_TEMPLATE;

/** Fields that end in their own line break have none behind them. */
export const DEFAULT_RECONCILIATION_TEMPLATE = `<C><B><H2>$report_title$</H2></B></C><BR>
$company_line$<BR>
$location_line$<BR>
$tax_id_line$<BR>
$report_no_line$<BR>
$date_line$<BR>
$cash_register_line$<BR>
$serial_line$<BR>
$last_report_line$<BR>
$receipt_from_line$
$receipt_to_line$
$rule$<BR>
$net_sales_heading$<BR>
$sales_line$<BR>
$returns_line$<BR>
$rule$<BR>
$net_total_line$<BR>
$taxes_line$<BR>
$gross_total_line$<BR>
$double_rule$<BR>
$cancelled_heading$<BR>
$cancelled_columns_line$<BR>
$rule$<BR>
$cancelled_rows$
<BR>
$cash_heading$<BR>
$cash_balance_old_line$<BR>
$cash_gross_line$<BR>
$deposits_line$<BR>
$withdrawals_line$<BR>
$rule$<BR>
$cash_balance_line$<BR>
$rule$<BR>
$tax_breakdown_heading$<BR>
$tax_header_line$<BR>
$tax_rows$
$tax_total_line$<BR>
$rule$<BR>
$payment_breakdown_heading$<BR>
$rule$<BR>
$payment_rows$
$payment_total_line$<BR>`;

/**
 * Windows line ends and blanks at the end don't count as an edit.
 */
const normalize = (template: string) => template.replaceAll("\r\n", "\n").trimEnd();

/** An empty text stands for the built-in template, so that tills that keep it get its next version. */
export function normalizeTemplateForStorage(value: string | null | undefined, defaultTemplate: string): string {
  // The normalized text is what gets stored, not the input as typed. A field that was cleared
  // gives an empty text as well, and so brings the built-in template back.
  const edited = normalize(value ?? "");
  return edited === normalize(defaultTemplate) ? "" : edited;
}

/**
 * Blanks alone count as empty, so a receipt never prints from a blank template. An edited one
 * loses the blanks around it.
 */
export function resolveReceiptTemplate(stored: string | null | undefined): string {
  return stored?.trim() || DEFAULT_RECEIPT_TEMPLATE;
}

export function resolveReturnReceiptTemplate(stored: string | null | undefined): string {
  return stored?.trim() || DEFAULT_RETURN_RECEIPT_TEMPLATE;
}

export function resolveReconciliationTemplate(stored: string | null | undefined): string {
  return stored?.trim() || DEFAULT_RECONCILIATION_TEMPLATE;
}

/**
 * Here returnOf alone makes a return. A missing receipt gets the template for sales.
 */
export function getPaidReceiptTemplateFor(receipt: { returnOf?: string | null } | null | undefined): string {
  const { receiptTemplate, returnReceiptTemplate } = getPrinterSettings();
  return receipt?.returnOf?.trim()
    ? resolveReturnReceiptTemplate(returnReceiptTemplate)
    : resolveReceiptTemplate(receiptTemplate);
}

/**
 * Read from the settings at each call; no copy is kept here that could go stale after an edit.
 */
export function getStoredReconciliationTemplate(): string {
  return resolveReconciliationTemplate(getPrinterSettings().reconciliationTemplate);
}
