/*
 * Holds the receipt, return and reconciliation templates while they are edited, translating
 * between stored and shown texts. A blank stored text stands for the built-in one, so readStored
 * fills in the default, and getTextsToStore passes entry and default to the normalizer for the way
 * back. Nothing is saved here: the caller stores the texts, then calls reload to take them over as
 * the new saved state.
 */
import { getPrinterSettings, type PrinterSettings } from "../../storage/settings/printer";
import { FormEditor, type FormState } from "../../widgets/form-state";
import {
  DEFAULT_RECEIPT_TEMPLATE,
  DEFAULT_RECONCILIATION_TEMPLATE,
  DEFAULT_RETURN_RECEIPT_TEMPLATE,
  normalizeTemplateForStorage,
} from "../text/templates";
import type { TemplateKind } from "./template-samples";

export type TemplateField = "receiptTemplate" | "returnReceiptTemplate" | "reconciliationTemplate";
export type TemplateTexts = Pick<PrinterSettings, TemplateField>;

/** In the order in which they stand in the form. */
export const TEMPLATES: { field: TemplateField; kind: TemplateKind; defaultText: string }[] = [
  { field: "receiptTemplate", kind: "receipt", defaultText: DEFAULT_RECEIPT_TEMPLATE },
  { field: "returnReceiptTemplate", kind: "return", defaultText: DEFAULT_RETURN_RECEIPT_TEMPLATE },
  { field: "reconciliationTemplate", kind: "reconciliation", defaultText: DEFAULT_RECONCILIATION_TEMPLATE },
];

interface TemplatesState extends FormState<TemplateField> {
  preview: { field: TemplateField; kind: TemplateKind; template: string } | null;
}

/**
 * The cast is true only while TEMPLATES has an entry for each TemplateField; a missing one would
 * leave its key undefined.
 */
const mapTemplates = (textOf: (template: (typeof TEMPLATES)[number]) => string) =>
  Object.fromEntries(TEMPLATES.map((template) => [template.field, textOf(template)])) as TemplateTexts;

function readStored(): TemplateTexts {
  const stored = getPrinterSettings();
  return mapTemplates(({ field, defaultText }) => stored[field].trim() || defaultText);
}

/** The templates' part of the printer form, which stores them together with the printers. */
export class TemplatesEditor extends FormEditor<TemplateField, TemplatesState> {
  constructor() {
    const stored = readStored();
    super({ entries: stored, saved: stored, entryErrors: {}, snackbar: "", preview: null });
  }

  /** The texts in the form in which they are stored. */
  getTextsToStore(): TemplateTexts {
    const { entries } = this.getState();
    return mapTemplates(({ field, defaultText }) => normalizeTemplateForStorage(entries[field], defaultText));
  }

  /** Shows what is stored now. */
  readonly reload = (): void => this.takeStored(readStored());

  /**
   * Takes the entry as typed, before any normalizing, so unsaved text can be previewed with its
   * spaces and line ends.
   */
  readonly openPreview = ({ field, kind }: (typeof TEMPLATES)[number]): void =>
    this.setState({ preview: { field, kind, template: this.getState().entries[field] } });

  readonly closePreview = (): void => this.setState({ preview: null });
}
