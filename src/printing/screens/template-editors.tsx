import { NotSetUp } from "../../shell/widgets/not-set-up";
import { getPrinterSettings, type PrinterSettings } from "../../storage/settings/printer";

export type TemplateTexts = Pick<
  PrinterSettings,
  "receiptTemplate" | "returnReceiptTemplate" | "reconciliationTemplate"
>;

/** The templates' part of the printer form, which stores them together with the printers. */
export class TemplatesEditor {
  /** The texts in the form in which they are stored. */
  getTextsToStore(): TemplateTexts {
    const { receiptTemplate, returnReceiptTemplate, reconciliationTemplate } = getPrinterSettings();
    return { receiptTemplate, returnReceiptTemplate, reconciliationTemplate };
  }

  /** Shows what is stored now. */
  readonly reload = (): void => {};
}

/** Title, the three editors and their preview; the form itself has the Save button. */
export function TemplateEditors(_props: { editor: TemplatesEditor }) {
  return <NotSetUp />;
}
