/*
 * Draws a text as a QR code that fits the width of its place. The frame is measured first, then
 * the bitmap is built for that width, and a failure appears as text instead of the image.
 */
import { type RefObject, use, useMemo, useRef } from "react";
import { Image, StyleSheet, View } from "react-native";
import { errorMessage } from "../../base/values";
import { LocaleContext } from "../../i18n/providers";
import { ErrorText } from "../../widgets/error-text";
import { useElementWidth } from "../../widgets/use-element-width";
import { buildSettingsQrBitmap, type SettingsQrBitmap } from "../transfer/qr-bitmap";

export interface QrCodeImageProps {
  value: string;
  caption?: string;
}

/** As wide as its place. Sharp where each module gets whole pixels; a code that needs more room is drawn smaller. */
export function QrCodeImage({ value, caption }: QrCodeImageProps) {
  const { t } = use(LocaleContext);
  const frame = useRef<View>(null);
  // The frame is rendered even without a code, since it is what gets measured. The cast assumes
  // the web, where the ref holds a DOM element.
  const maxCssSize = useElementWidth(frame as unknown as RefObject<HTMLElement | null>);
  // A width of 0 gives neither image nor error. The bitmap is built again only when text, width or
  // caption changes.
  const { bitmap, error } = useMemo(
    () => (maxCssSize > 0 ? tryBuild(value, { maxCssSize, caption }) : { bitmap: null, error: "" }),
    [value, maxCssSize, caption],
  );
  // Only the width is set; the height follows from the ratio, so a bitmap of 300 by 360 shown 150
  // wide becomes 180 high.
  return (
    <View ref={frame} style={styles.frame}>
      {bitmap && (
        <Image
          source={{ uri: bitmap.dataUrl }}
          accessibilityLabel={t("importExport.qrExportTitle")}
          style={[styles.code, { width: bitmap.cssWidth, aspectRatio: bitmap.bitmapWidth / bitmap.bitmapHeight }]}
          testID="settings-qr-code"
        />
      )}
      <ErrorText text={error} />
    </View>
  );
}

function tryBuild(
  value: string,
  options: { maxCssSize: number; caption?: string },
): { bitmap: SettingsQrBitmap | null; error: string } {
  // This runs during rendering, where an uncaught error would take down the component.
  try {
    return { bitmap: buildSettingsQrBitmap(value, options), error: "" };
  } catch (error) {
    return { bitmap: null, error: errorMessage(error) };
  }
}

const styles = StyleSheet.create({
  frame: { width: "100%", alignItems: "center" },
  code: { maxWidth: "100%", borderRadius: 4 },
});
