/*
 * Follows template texts through one whole round: read from the settings, edited, previewed,
 * stored and read again.
 */
import { expect, test } from "vitest";
import { savePrinterSettings } from "../../storage/settings/printer";
import { DEFAULT_RECEIPT_TEMPLATE } from "../text/templates";
import { TEMPLATES, TemplatesEditor } from "./templates-editor";

test("what is typed is previewed at once, and stored only where it differs from the built-in text", () => {
  // The three values cover stored text with whitespace to trim, a blank that yields the built-in
  // text, and a plain text.
  savePrinterSettings({ receiptTemplate: "\n stored", returnReceiptTemplate: "", reconciliationTemplate: "Z" });
  const editor = new TemplatesEditor();
  expect(editor.getState().entries).toMatchObject({
    receiptTemplate: "stored",
    returnReceiptTemplate: DEFAULT_RECEIPT_TEMPLATE,
  });
  editor.changeEntry("receiptTemplate", " new\r\n");
  editor.openPreview(TEMPLATES[0]!);
  expect(editor.getState().preview).toMatchObject({ kind: "receipt", template: " new\r\n" });
  const texts = editor.getTextsToStore();
  // Storing drops the line end but keeps the leading space; reading trims that too, hence "new"
  // after the reload.
  expect(texts).toEqual({ receiptTemplate: " new", returnReceiptTemplate: "", reconciliationTemplate: "Z" });

  savePrinterSettings(texts);
  editor.reload();
  const { entries, saved } = editor.getState();
  expect(entries).toEqual(saved);
  expect(saved.receiptTemplate).toBe("new");
});
