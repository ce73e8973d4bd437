import { Image, StyleSheet, View } from "react-native";
import type { ReceiptRenderResult } from "../printing/receipt-render";
import { ShrunkPrint } from "./shrunk-print";

export const paperMargin = (scale: number) => Math.round(20 * scale);

export interface PaperSheetProps {
  image: ReceiptRenderResult;
  /** Of the printer's dots. */
  scale: number;
  /** For screen readers; without it the picture is passed over. */
  label?: string;
  isRaised?: boolean;
}

/** What was rendered for a printer, on white paper. */
export function PaperSheet({ image: { dataUrl, width, height }, scale, label, isRaised }: PaperSheetProps) {
  return (
    <View style={[styles.paper, { padding: paperMargin(scale) }, isRaised && styles.raised]}>
      <View>
        <Image
          source={{ uri: dataUrl }}
          accessibilityLabel={label}
          style={{ width: width * scale, height: height * scale }}
          resizeMode="stretch"
        />
        <ShrunkPrint dataUrl={dataUrl} width={width} height={height} scale={scale} />
      </View>
    </View>
  );
}

const styles = StyleSheet.create({
  paper: { backgroundColor: "#fff", maxWidth: "100%" },
  raised: { boxShadow: "0 1px 2px rgba(0, 0, 0, 0.3), 0 2px 6px 2px rgba(0, 0, 0, 0.15)" } as object,
});
