/*
 * Lists the colours of a custom theme and lets the user change or reset one, or reset the whole
 * palette. What it shows and edits is `base`, which is the given palette or, if that has no
 * colours, the built-in one. Each action builds a whole new palette and sends it through `change`
 * to the parent, which stores it and passes it back as a prop. Only the key being edited is kept
 * here, and it decides whether the colour dialog is open.
 */
import { use, useState } from "react";
import { Pressable, ScrollView, StyleSheet, View } from "react-native";
import { getByPath, prettifyPaletteKey, setByPath } from "../../i18n/custom-files";
import { describeFailure } from "../../i18n/failure-text";
import { LocaleContext } from "../../i18n/providers";
import { Button, Text, useAppTheme } from "../../widgets/kit";
import { useMessage } from "../../widgets/use-message";
import { CustomColorDialog } from "./custom-color-dialog";
import {
  type CustomPalette,
  getEditablePalette,
  listPaletteKeys,
  resetPalette,
  resetPaletteColor,
} from "./custom-theme-colors";

export interface CustomThemeColorEditorProps {
  /**
   * May lack colours altogether, as before the first edit.
   */
  palette: CustomPalette;
  /** Stores the whole new palette, or throws. */
  onPaletteChange: (palette: CustomPalette) => void;
}

export function CustomThemeColorEditor({ palette, onPaletteChange }: CustomThemeColorEditorProps) {
  const { colors } = useAppTheme();
  const { t } = use(LocaleContext);
  // A path rather than a plain name: levels of elevation are listed as "elevation." plus the
  // level, which is why colours are read and written by path.
  const [editedKey, setEditedKey] = useState<string>();
  const [showMessage, snackbar] = useMessage();
  // Edits start from this, not from `palette`. If `palette` is empty and the user saves "#FF8800"
  // for one role, the parent gets the built-in colours with that role changed, not a palette of a
  // single colour.
  const base = getEditablePalette(palette);

  // The message is translated by the caller and shown only after the parent has accepted the
  // palette. Resetting everything comes through here too, with no dialog open.
  const change = (next: CustomPalette, message: string) => {
    try {
      onPaletteChange(next);
    } catch (error) {
      // Returning here leaves the dialog open with the colour the user entered, ready for another
      // try.
      showMessage(describeFailure(error, t("ui.saveFailed")));
      return;
    }
    // Unmounts the dialog. Opening a key later mounts a new one, which starts from the colour
    // stored by then.
    setEditedKey(undefined);
    showMessage(message);
  };

  return (
    <>
      <ScrollView style={styles.list}>
        <Text variant="bodyMedium">{t("customSettings.editThemeDescription")}</Text>
        <Button
          mode="contained-tonal"
          icon="restore"
          style={styles.resetAll}
          onPress={() => change(resetPalette(), t("customSettings.colorReset"))}
          testID="custom-theme-reset-all"
        >
          {t("customSettings.resetAll")}
        </Button>
        {listPaletteKeys(base).map((key) => (
          <Pressable
            key={key}
            role="button"
            testID={`custom-theme-key-${key}`}
            onPress={() => setEditedKey(key)}
            style={[styles.row, { borderBottomColor: colors.outlineVariant }]}
          >
            <View
              style={[
                styles.swatch,
                { borderColor: colors.outline, backgroundColor: getByPath(base, key) || "transparent" },
              ]}
            />
            <View style={styles.texts}>
              <Text variant="bodyLarge" numberOfLines={1}>
                {prettifyPaletteKey(key)}
              </Text>
              <Text variant="bodySmall" numberOfLines={1} style={{ color: colors.onSurfaceVariant }}>
                {key}
              </Text>
            </View>
            <Text variant="bodyMedium" style={styles.color}>
              {getByPath(base, key) || "—"}
            </Text>
          </Pressable>
        ))}
      </ScrollView>
      {editedKey !== undefined && (
        <CustomColorDialog
          key={editedKey}
          label={`${prettifyPaletteKey(editedKey)} (${editedKey})`}
          value={getByPath(base, editedKey) ?? ""}
          onSave={(color) =>
            change(setByPath(base, editedKey, color), t("customSettings.updatedKey", { key: editedKey }))
          }
          onReset={() => change(resetPaletteColor(base, editedKey), t("customSettings.colorReset"))}
          onCancel={() => setEditedKey(undefined)}
        />
      )}
      {snackbar}
    </>
  );
}

const styles = StyleSheet.create({
  // As high as the dialog has room for.
  list: { flexGrow: 0, flexShrink: 1, flexBasis: 720, minHeight: 120, paddingHorizontal: 24 },
  resetAll: { alignSelf: "flex-start", marginVertical: 12 },
  row: {
    flexDirection: "row",
    alignItems: "center",
    gap: 12,
    minHeight: 56,
    borderBottomWidth: StyleSheet.hairlineWidth,
  },
  swatch: { width: 36, height: 36, borderRadius: 8, borderWidth: 1 },
  texts: { flex: 1, minWidth: 0 },
  color: { fontVariant: ["tabular-nums"] },
});
