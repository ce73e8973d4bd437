/*
 * Shows a dialog with a template rendered on sample data, as a picture of the paper strip.
 * SamplePaper renders whenever the kind or the text changes and shows a spinner, an error or the
 * scaled image. The text comes in as a prop, so nothing has to be stored for a preview.
 */
import { use } from "react";
import { Image, StyleSheet, useWindowDimensions, View } from "react-native";
import { LocaleContext } from "../../i18n/providers";
import { AppDialog } from "../../widgets/app-dialog";
import { AppDialogTitle } from "../../widgets/app-dialog-title";
import { DialogScroll } from "../../widgets/dialog-scroll";
import { ActivityIndicator, Text, useAppTheme } from "../../widgets/kit";
import { RECEIPT_BITMAP_WIDTH } from "../receipt-render";
import { useRendering } from "../use-rendering";
import { renderTemplateSample, type TemplateKind } from "./template-samples";

/**
 * Upper limit for the width of the receipt image, without the paper margin around it.
 */
const MAX_PAPER_WIDTH = 360;
/** What the dialog and its margins take of the window. */
const BESIDE_PAPER = 96;
/**
 * Margin at full size. It shrinks with the image: at a scale of 0.5 it is 10.
 */
const PAPER_MARGIN = 20;

export interface ReceiptTemplatePreviewDialogProps {
  visible: boolean;
  onDismiss: () => void;
  title: string;
  kind: TemplateKind;
  template: string;
}

/** Shows how a template would come out of the printer, saved or not. */
export function ReceiptTemplatePreviewDialog(props: ReceiptTemplatePreviewDialogProps) {
  const { visible, onDismiss, title, kind, template } = props;
  // Limits the scroll area to 72 percent of the window, so 576 in a window 800 high. A longer
  // receipt scrolls inside the dialog and the title stays in view.
  const { height } = useWindowDimensions();
  return (
    <AppDialog visible={visible} onDismiss={onDismiss} style={styles.dialog} testID="dialog-receipt-template-preview">
      <AppDialogTitle icon="eye-outline">{title}</AppDialogTitle>
      <View style={styles.scroll}>
        <DialogScroll style={{ maxHeight: height * 0.72 }} contentStyle={styles.body}>
          <SamplePaper kind={kind} template={template} />
        </DialogScroll>
      </View>
    </AppDialog>
  );
}

function SamplePaper({ kind, template }: Pick<ReceiptTemplatePreviewDialogProps, "kind" | "template">) {
  const { t } = use(LocaleContext);
  const { colors } = useAppTheme();
  const window = useWindowDimensions();
  // The list names everything the rendering depends on; a value left out of it would leave an
  // outdated picture on screen.
  const { isLoading, image, qrWarning, error } = useRendering(
    () => renderTemplateSample(kind, template),
    [kind, template],
  );
  // Has to be asked before the image, since a missing image counts as a failure below.
  if (isLoading) {
    return (
      <View style={styles.loading}>
        <ActivityIndicator accessibilityLabel={t("common.loading")} />
        <Text style={{ color: colors.onSurfaceVariant }}>{t("common.loading")}</Text>
      </View>
    );
  }
  // An error without a message falls back to the general text, so the dialog is not left blank.
  if (!image) {
    return (
      <Text selectable role="alert" style={{ color: colors.error }}>
        {error?.message || t("printer.previewFailed")}
      </Text>
    );
  }
  // Fits the bitmap to the window but never enlarges it. A window 400 wide leaves 304 for the
  // image, and from 456 on the limit of 360 applies. Width and height share the factor, which
  // keeps the proportions.
  const scale = Math.min(1, Math.min(MAX_PAPER_WIDTH, window.width - BESIDE_PAPER) / RECEIPT_BITMAP_WIDTH);
  // A QR warning stands below the picture and does not replace it.
  return (
    <>
      <View style={[styles.paper, { padding: Math.round(PAPER_MARGIN * scale) }]}>
        <Image
          source={{ uri: image.dataUrl }}
          accessibilityLabel={t("printer.previewTemplate")}
          style={{ width: image.width * scale, height: image.height * scale }}
        />
      </View>
      <Text variant="bodySmall" style={[styles.hint, { color: colors.onSurfaceVariant }]}>
        {t("printer.previewSampleHint")}
      </Text>
      {qrWarning !== "" && (
        <Text variant="bodySmall" selectable style={[styles.hint, { color: colors.error }]}>
          {qrWarning}
        </Text>
      )}
    </>
  );
}

const styles = StyleSheet.create({
  dialog: { maxWidth: 480 },
  scroll: { flexShrink: 1 },
  body: { alignItems: "center", gap: 8, paddingHorizontal: 16 },
  loading: { minHeight: 160, alignItems: "center", justifyContent: "center", gap: 12 },
  // White in every theme: it is paper.
  paper: { backgroundColor: "#FFFFFF" },
  hint: { textAlign: "center" },
});
