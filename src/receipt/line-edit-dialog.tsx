/*
 * Edits one receipt line in a form over the whole window. The inner component lives as long as one
 * line stays open: on mounting it copies the line into a draft and makes an opening from all
 * lines, which goes along with every change and deletion. A change reaches the draft first and
 * then the owner, whose refusal sets the draft back to the line. Product details load on the side
 * and feed only the article box.
 */
import { use, useEffect, useState } from "react";
import { StateHolder } from "../base/state-holder";
import { LocaleContext } from "../i18n/providers";
import { keepCashMovement } from "../sales/cash-movement-lines";
import { getProductById } from "../sales/catalog/catalog-browse";
import { hasFixedTaxRate, type LineEditOpening, openLineEdit } from "../sales/line-operations";
import type { ProductStockInfo, ReceiptLine } from "../sales/types";
import { BottomButton, BottomButtonBar } from "../tiles/footer-tiles";
import { useStateHolder } from "../widgets/use-state-holder";
import { LineDialog } from "./line-dialog";
import { type ReceiptLinePatch, receiptLineDraftFromLine } from "./line-draft";
import { ReceiptLineEditorFields } from "./line-editor-fields";

export interface ReceiptLineEditDialogProps {
  visible: boolean;
  line: ReceiptLine | null;
  /** All of the receipt. */
  lines: readonly ReceiptLine[];
  onDismiss: () => void;
  /** False: the change was refused. */
  onChange: (lineId: string, patch: ReceiptLinePatch, opening: LineEditOpening) => boolean;
  onDelete: (lineId: string, opening: LineEditOpening) => void;
}

/** Every change goes to the receipt at once: there is nothing to save. */
export function ReceiptLineEditDialog({ visible, line, ...props }: ReceiptLineEditDialogProps) {
  // The key gives another line a fresh draft, opening and refusal count; without it the former
  // line's values would stay in the form.
  return visible && line ? <OpenLineEdit key={line.id} line={line} {...props} /> : null;
}

type OpenLineEditProps = Omit<ReceiptLineEditDialogProps, "visible"> & { line: ReceiptLine };

function OpenLineEdit({ line, lines, onDismiss, onChange, onDelete }: OpenLineEditProps) {
  const { t } = use(LocaleContext);
  const [draft, values] = useStateHolder(() => new StateHolder(receiptLineDraftFromLine(line)));
  // Made once per mount from the lines at that moment. Later renders pass new `lines` but don't
  // renew it, which is how `close` can still find the old name.
  const [opening] = useState(() => openLineEdit(lines));
  const [refusals, setRefusals] = useState(0);
  const product = useProduct(line.productId);

  const change = (typed: ReceiptLinePatch) => {
    // The typed field is laid over the whole line, so the helper can judge it together with the
    // others.
    const { qty, rebatePct } = keepCashMovement({ ...line, ...typed });
    // Only the typed field is taken from the helper's result. A patch with both quantity and
    // rebate would lose the rebate; the form sends one field at a time.
    const patch = "qty" in typed ? { qty } : "rebatePct" in typed ? { rebatePct } : typed;
    draft.setState(patch);
    if (onChange(line.id, patch, opening)) return;
    // What the receipt doesn't hold must not stand in its editor.
    draft.setState(receiptLineDraftFromLine(line));
    // Setting the draft back isn't enough for the price: if both updates land in one render, the
    // price entry sees an unchanged value and keeps the typed text. A new session makes it start
    // again.
    setRefusals((count) => count + 1);
  };
  /** A receipt must say what was sold. */
  const close = () => {
    // A line that wasn't there at the opening falls back to its present name.
    const { name } = opening.lines.find(({ id }) => id === line.id) ?? line;
    // Both names are trimmed, so one of mere spaces counts as empty and "Coffee" is put back. A
    // line that had no name at the opening stays without one, and the form closes either way.
    if (!line.name.trim() && name.trim()) onChange(line.id, { name }, opening);
    onDismiss();
  };
  // Until the product arrives, or if it can't be loaded, the line's own `sku` is shown and the
  // stock is a dash. `||` also passes over an empty `sku`, which `??` would keep.
  const articleInfo = {
    sku: product?.sku || line.sku || "",
    barcode: product?.barcode ?? "",
    useStock: product?.useStock ?? false,
    stock: product?.stock ?? 0,
  };
  return (
    <LineDialog
      title={t("receipt.editReceiptItem", "Edit receipt item")}
      testID="dialog-receipt-line-edit"
      onDismiss={close}
    >
      {(layout) => (
        <ReceiptLineEditorFields
          {...values}
          {...layout}
          onChange={change}
          priceSession={refusals}
          settlement={line.settlement}
          showTaxRate
          fixedTaxRate={hasFixedTaxRate(line)}
          allowNegativeQty
          articleInfo={line.productId ? articleInfo : undefined}
          belowTotal={
            <BottomButtonBar>
              <BottomButton
                testID="dialog-receipt-line-delete"
                icon="delete-outline"
                label={t("receipt.removeFromReceipt", "Remove")}
                tone="error"
                onPress={() => onDelete(line.id, opening)}
              />
              <BottomButton
                testID="dialog-receipt-line-close"
                icon="close"
                label={t("common.close", "Close")}
                onPress={close}
              />
            </BottomButtonBar>
          }
        />
      )}
    </LineDialog>
  );
}

/**
 * Null while loading, without an id and after a failure, which is only logged: the form works
 * without the product.
 */
function useProduct(productId: string | null): ProductStockInfo | null {
  const [product, setProduct] = useState<ProductStockInfo | null>(null);
  useEffect(() => {
    // Otherwise the former product's codes would stand there until the next one has loaded.
    setProduct(null);
    if (!productId) return;
    let isCurrent = true;
    getProductById(productId).then(
      (found) => isCurrent && setProduct(found),
      (error) => console.error("[ReceiptLineEditDialog] Failed to load product:", error),
    );
    // Drops an answer that arrives after the id changed or the form closed, so a slow first
    // request can't overwrite a quicker second one.
    return () => {
      isCurrent = false;
    };
  }, [productId]);
  return product;
}
