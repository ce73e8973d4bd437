/*
 * Shows the paid receipt as a scaled preview on which a tap anywhere calls onDismiss. It doesn't
 * close itself; the caller decides what follows.
 */
import { use } from "react";
import { StyleSheet, useWindowDimensions } from "react-native";
import { LocaleContext } from "../../i18n/providers";
import { RECEIPT_BITMAP_WIDTH, type ReceiptRenderRequest } from "../../printing/receipt-render";
import type { CustomerDisplayPaidReceiptState } from "../../storage/app-state";
import { PressArea } from "../../tiles/press-area";
import { EscPosReceiptPreview } from "../../tiles/receipt-preview";
import "./paid-receipt-view.css";

/**
 * Width in pixels that is kept free beside the paper.
 */
const MARGIN = 64;

export interface PaidReceiptViewProps {
  paidReceipt: CustomerDisplayPaidReceiptState;
  onDismiss: () => void;
}

/** The receipt on paper, with the code that customers photograph. */
export function PaidReceiptView({ paidReceipt, onDismiss }: PaidReceiptViewProps) {
  const { t } = use(LocaleContext);
  const { width } = useWindowDimensions();
  // The paper fits the window's width within limits: never above 0.7 of the bitmap's size, nor
  // below 0.35, even if a narrow window makes the quotient smaller or negative.
  const scale = Math.min(0.7, Math.max(0.35, (width - MARGIN) / RECEIPT_BITMAP_WIDTH));
  // Serves both as the visible hint and as the label for screen readers.
  const hint = t("customerDisplay.tapToCloseReceipt");
  return (
    <PressArea accessibilityLabel={hint} onPress={onDismiss} style={StyleSheet.absoluteFill} testID="display-paid">
      <div className="paid-receipt-view">
        <div className="scroll">
          <div className="paper">
            <EscPosReceiptPreview renderRequest={paidReceipt.renderRequest as ReceiptRenderRequest} scale={scale} />
          </div>
        </div>
        <div className="hint">{hint}</div>
      </div>
    </PressArea>
  );
}
