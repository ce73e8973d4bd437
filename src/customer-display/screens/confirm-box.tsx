/*
 * Asks for confirmation in a box coloured as a warning, with one button to cancel and one to go
 * ahead. It keeps no state: the caller decides when it appears, reacts to both callbacks and
 * reports through isBusy that the confirmed work is running.
 */
import { use } from "react";
import { StyleSheet, View } from "react-native";
import { LocaleContext } from "../../i18n/providers";
import { Button, Text, useAppTheme } from "../../widgets/kit";

export interface ConfirmBoxProps {
  title?: string;
  text: string;
  confirmLabel: string;
  onConfirm: () => void;
  onCancel: () => void;
  /**
   * While true, both buttons are disabled, so the work can be neither started twice nor cancelled
   * halfway; the confirm button also shows that it is loading.
   */
  isBusy?: boolean;
  /**
   * Belongs to the confirm button; the cancel button gets the same id with "-cancel" added.
   */
  testID: string;
}

/** Takes the place of the button that needs a second thought. */
export function ConfirmBox({ title, text, confirmLabel, onConfirm, onCancel, isBusy, testID }: ConfirmBoxProps) {
  const { t } = use(LocaleContext);
  const { colors } = useAppTheme();
  const color = colors.onErrorContainer;
  return (
    <View style={[styles.box, { backgroundColor: colors.errorContainer }]}>
      {title && (
        <Text variant="titleMedium" style={{ color }}>
          {title}
        </Text>
      )}
      <Text variant="bodyMedium" style={{ color }}>
        {text}
      </Text>
      <View style={styles.buttons}>
        <Button textColor={color} disabled={isBusy} onPress={onCancel} testID={`${testID}-cancel`}>
          {t("common.cancel")}
        </Button>
        <Button
          mode="contained"
          buttonColor={colors.error}
          textColor={colors.onError}
          loading={isBusy}
          disabled={isBusy}
          onPress={onConfirm}
          testID={testID}
        >
          {confirmLabel}
        </Button>
      </View>
    </View>
  );
}

const styles = StyleSheet.create({
  box: { gap: 8, padding: 16, borderRadius: 12 },
  buttons: { flexDirection: "row", flexWrap: "wrap", justifyContent: "flex-end", gap: 8 },
});
