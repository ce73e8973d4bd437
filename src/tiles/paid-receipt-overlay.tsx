/*
 * Puts a printed receipt or report on the screen at half size, centred over the fog. Both exported
 * components pass their press and fog props on to one frame, which reports the paper's height,
 * prints on a press and, if a way back is given, dismisses on a press beside it. A receipt is
 * rendered by its preview, while a report must come as a finished bitmap.
 */
import type { ReactNode } from "react";
import { type LayoutChangeEvent, ScrollView, StyleSheet, View } from "react-native";
import { t } from "../i18n";
import type { ReceiptRenderResult } from "../printing/receipt-render";
import type { Receipt } from "../sales/types";
import { isNarrowPortraitBottomLayout } from "../widgets/window-layout";
import type { OverFogProps } from "./catalog-stage";
import { PaperSheet } from "./paper-sheet";
import { PressArea, type PressHandler } from "./press-area";
import { EscPosReceiptPreview } from "./receipt-preview";

/**
 * A print 400 dots wide is shown 200 wide, and paperMargin adds 10 on each side.
 */
const PAPER_SCALE = 0.5;

interface PaperProps extends OverFogProps {
  /** Prints. */
  onPress?: PressHandler;
  onPressIn?: PressHandler;
  onPressOut?: PressHandler;
}

export interface PaidReceiptOverlayProps extends PaperProps {
  receipt: Receipt;
  payment?: object | null;
}

export function PaidReceiptOverlay({ receipt, payment, ...paper }: PaidReceiptOverlayProps) {
  return (
    <PaperOverFog {...paper}>
      <EscPosReceiptPreview receipt={receipt} payment={payment} scale={PAPER_SCALE} />
    </PaperOverFog>
  );
}

export interface EscPosBitmapOverlayProps extends PaperProps {
  /** A report that is rendered already. */
  image: ReceiptRenderResult;
}

export function EscPosBitmapOverlay({ image, ...paper }: EscPosBitmapOverlayProps) {
  // Without a bitmap nothing is mounted, not even the area beside the paper, and no height is
  // reported.
  if (!image.dataUrl) return null;
  return (
    <PaperOverFog {...paper}>
      <PaperSheet image={image} scale={PAPER_SCALE} />
    </PaperOverFog>
  );
}

/** A press on the paper prints it, one beside it goes back. */
function PaperOverFog({ children, onPress, onPressIn, onPressOut, ...fog }: PaperProps & { children: ReactNode }) {
  const { onDismiss, onDismissPressIn, onDismissPressOut, onContentHeight } = fog;
  // Without onPress the area still covers the paper, so a press there doesn't fall through to the
  // one beside and dismiss. The height is reported anew when the loading sign gives way to the
  // receipt.
  const paper = (
    <View
      onLayout={({ nativeEvent }: LayoutChangeEvent) => onContentHeight?.(nativeEvent.layout.height)}
      style={styles.paper}
    >
      <View pointerEvents="none">{children}</View>
      <PressArea
        accessibilityLabel={t("receipt.print", "Print")}
        hidden={!onPress}
        onPress={onPress}
        onPressIn={onPressIn}
        onPressOut={onPressOut}
        style={StyleSheet.absoluteFill}
      />
    </View>
  );
  const beside = (
    // The fog beneath is the control that keyboard and screen reader find.
    <PressArea
      hidden
      onPress={onDismiss}
      onPressIn={onDismissPressIn}
      onPressOut={onDismissPressOut}
      style={StyleSheet.absoluteFill}
    />
  );
  // The paper must come second: the area beside fills the whole box and would otherwise lie over
  // it and take the presses meant for printing.
  const content = (
    <>
      {onDismiss && beside}
      {paper}
    </>
  );
  // In the other layouts a tall paper scrolls. There flexGrow stretches the content to at least
  // the box, so that a short paper is centred and the area beside reaches the edges.
  if (isNarrowPortraitBottomLayout()) return <View style={[styles.box, styles.centred]}>{content}</View>;
  return (
    <ScrollView style={styles.box} contentContainerStyle={[styles.centred, styles.scrolled]}>
      {content}
    </ScrollView>
  );
}

const styles = StyleSheet.create({
  box: { width: "100%", height: "100%" },
  centred: { flexGrow: 1, alignItems: "center", justifyContent: "center" },
  scrolled: { padding: 8 },
  paper: { maxWidth: "100%" },
});
