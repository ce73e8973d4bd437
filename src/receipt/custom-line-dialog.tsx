/*
 * Lets the cashier add a line of their own to the receipt. A state holder keeps the draft, the
 * editor fields write their changes into it, and adding hands the finished draft to the parent and
 * closes the dialog. Nothing is stored here.
 */
import { use } from "react";
import { StateHolder } from "../base/state-holder";
import { LocaleContext } from "../i18n/providers";
import { BottomButton, BottomButtonBar } from "../tiles/footer-tiles";
import { useStateHolder } from "../widgets/use-state-holder";
import { LineDialog } from "./line-dialog";
import { emptyReceiptLineDraft, type ReceiptLineDraft } from "./line-draft";
import { ReceiptLineEditorFields } from "./line-editor-fields";

/** The same in every language. */
const PRESET_NAME = "Artikel";

export interface CustomLineItemDialogProps {
  visible: boolean;
  onDismiss: () => void;
  /**
   * Gets the draft with its name trimmed and never empty; the dialog closes right after.
   */
  onAdd: (line: ReceiptLineDraft) => void;
}

/** A line for something that the catalog does not know. */
export function CustomLineItemDialog({ visible, ...props }: CustomLineItemDialogProps) {
  // Mounting at each opening gives a fresh draft, so nothing stays from a line that was cancelled.
  return visible ? <OpenCustomLine {...props} /> : null;
}

function OpenCustomLine({ onDismiss, onAdd }: Omit<CustomLineItemDialogProps, "visible">) {
  const { t } = use(LocaleContext);
  // The preset name comes after the spread, so it replaces the name of the empty draft. With it,
  // the line can be added without typing a name.
  const [draft, values] = useStateHolder(
    () => new StateHolder<ReceiptLineDraft>({ ...emptyReceiptLineDraft(), name: PRESET_NAME }),
  );
  const add = () => {
    const line = draft.getState();
    const name = line.name.trim();
    // The same test as on the button, repeated here because the draft is read anew and may be
    // newer than the last render.
    if (!name) return;
    onAdd({ ...line, name });
    onDismiss();
  };
  return (
    <LineDialog title={t("receipt.addLineItem", "Add line item")} testID="dialog-custom-line" onDismiss={onDismiss}>
      {(layout) => (
        <ReceiptLineEditorFields
          {...values}
          {...layout}
          onChange={draft.setState}
          showTaxRate
          autoFocusName
          nameSupportingText={t("receipt.customItemHint", "Custom item — not saved to the product catalog.")}
          belowTotal={
            <BottomButtonBar>
              <BottomButton
                testID="dialog-custom-line-add"
                icon="plus"
                label={t("receipt.addToReceipt", "Add")}
                tone="primary"
                disabled={values.name.trim() === ""}
                onPress={add}
              />
              <BottomButton
                testID="dialog-custom-line-close"
                icon="close"
                label={t("common.close", "Close")}
                onPress={onDismiss}
              />
            </BottomButtonBar>
          }
        />
      )}
    </LineDialog>
  );
}
