/*
 * Edits the text of one translation key and hands it to the caller, with the key's path shown in a
 * disabled field. The typed text lives in local state until it is saved, so cancelling loses it
 * and changes nothing else. The dialog doesn't close itself: the caller removes it once the text
 * is stored, and after a failure it stays with the typed text intact.
 */
import { use, useState } from "react";
import { ScrollView, StyleSheet } from "react-native";
import { LocaleContext } from "../../i18n/providers";
import { AppDialog } from "../../widgets/app-dialog";
import { AppDialogTitle } from "../../widgets/app-dialog-title";
import { AppTextInput } from "../../widgets/app-text-input";
import { Button, DialogActions, Text, useAppTheme } from "../../widgets/kit";

export interface KeyValueDialogProps {
  /**
   * Can't be edited here; `onSave` gets it back unchanged.
   */
  path: string;
  /**
   * Only the starting text. A later change of this prop doesn't reach the field while the dialog
   * stays mounted.
   */
  value: string;
  /**
   * Undefined hides the line with the English text; an empty string would still show it.
   */
  englishValue?: string;
  onSave: (path: string, text: string) => void;
  onCancel: () => void;
}

export function KeyValueDialog({ path, value, englishValue, onSave, onCancel }: KeyValueDialogProps) {
  const { colors } = useAppTheme();
  const { t } = use(LocaleContext);
  const [text, setText] = useState(value);
  const [error, setError] = useState("");

  // Blank text is refused, so this dialog can't save an empty translation. Spaces and line breaks
  // at the ends are dropped: "  Total " is saved as "Total".
  const save = () => {
    if (text.trim() === "") setError(t("customSettings.invalidKeyPath"));
    else onSave(path, text.trim());
  };
  return (
    <AppDialog visible showClose={false} onDismiss={onCancel} style={styles.dialog} testID="dialog-custom-key">
      <AppDialogTitle>{t("customSettings.editKey")}</AppDialogTitle>
      <ScrollView style={styles.body} contentContainerStyle={styles.fields}>
        <AppTextInput label={t("customSettings.keyPathLabel")} value={path} disabled />
        <AppTextInput
          label={t("customSettings.keyValueLabel")}
          value={text}
          onChangeText={(next) => {
            // The error belongs to the last attempt to save, so typing removes it.
            setText(next);
            setError("");
          }}
          multiline
          numberOfLines={3}
          style={styles.value}
          autoCapitalize="none"
          autoCorrect={false}
          autoFocus
          error={error !== ""}
          supportingText={error}
          testID="custom-key-value"
        />
        {englishValue !== undefined && (
          <Text variant="bodySmall" style={{ color: colors.onSurfaceVariant }}>
            {t("customSettings.englishFallback", { value: englishValue })}
          </Text>
        )}
      </ScrollView>
      <DialogActions>
        <Button onPress={onCancel}>{t("common.cancel")}</Button>
        <Button mode="contained" onPress={save} testID="custom-key-save">
          {t("common.save")}
        </Button>
      </DialogActions>
    </AppDialog>
  );
}

const styles = StyleSheet.create({
  dialog: { maxWidth: 560 },
  // The buttons stay in sight on a low window.
  body: { flexGrow: 0, flexShrink: 1, paddingHorizontal: 24 },
  fields: { gap: 16, paddingVertical: 8 },
  value: { minHeight: 98 },
});
