import { use } from "react";
import { StyleSheet, View } from "react-native";
import { LocaleContext } from "../i18n/providers";
import {
  RECEIPT_BITMAP_WIDTH,
  type ReceiptRenderRequest,
  renderPaidReceipt,
  renderReceiptBitmap,
} from "../printing/receipt-render";
import { useRendering } from "../printing/use-rendering";
import type { Receipt } from "../sales/types";
import { ActivityIndicator, Text } from "../widgets/kit";
import { PaperSheet, paperMargin } from "./paper-sheet";

export interface EscPosReceiptPreviewProps {
  /** Ready to render, from another till; the other data are then not needed. */
  renderRequest?: ReceiptRenderRequest;
  receipt?: Receipt;
  payment?: object | null;
  baseInfo?: object;
  /** Of the printer's dots. */
  scale?: number;
}

/** A receipt as the printer would put it on paper. */
export function EscPosReceiptPreview({ renderRequest, receipt, scale = 1, ...given }: EscPosReceiptPreviewProps) {
  const { t } = use(LocaleContext);
  const { payment, baseInfo } = given;
  // With the signatures comes the fiscal QR code; other changes of the receipt don't reach the paper.
  const signatures = [receipt?.tseStart?.signatureValue, receipt?.tseFinish?.signatureValue];
  const { isLoading, image, qrWarning, error } = useRendering(async () => {
    if (renderRequest) return renderPaidReceipt(renderRequest);
    return receipt ? renderReceiptBitmap({ receipt, payment, baseInfo }) : null;
  }, [renderRequest, payment, baseInfo, receipt?.id, ...signatures]);
  const notice = error ? t("print.tseQr.receiptRenderFailed", { message: error.message }) : qrWarning;

  const width = (image?.width || RECEIPT_BITMAP_WIDTH) * scale;
  const margin = paperMargin(scale);
  const noticeText = notice !== "" && (
    <Text selectable style={styles.notice}>
      {notice}
    </Text>
  );
  if (isLoading) {
    return (
      <View style={[styles.paper, styles.loading, { width: width + 2 * margin }]}>
        <ActivityIndicator accessibilityLabel={t("common.loading", "Loading")} />
      </View>
    );
  }
  if (image?.dataUrl) {
    return (
      <View style={styles.column}>
        <PaperSheet image={image} scale={scale} />
        {noticeText}
      </View>
    );
  }
  return noticeText && <View style={[styles.paper, styles.failed, { width: width + 2 * margin }]}>{noticeText}</View>;
}

const styles = StyleSheet.create({
  column: { alignItems: "center" },
  paper: { backgroundColor: "#fff", maxWidth: "100%" },
  loading: { minHeight: 120, alignItems: "center", justifyContent: "center" },
  failed: { minHeight: 48, padding: 12 },
  // Like the paper: the fog around it is dark.
  notice: { marginTop: 8, padding: 6, fontSize: 14, color: "#b00020", backgroundColor: "#fff", textAlign: "center" },
});
