/*
 * Edits one colour through a picker, a row of swatches or typed text, and gives the result to the
 * caller on save. The three inputs meet in `change`, which keeps two states: the text as entered,
 * which may be unfinished, and the last colour the picker could show. Saving checks the text, not
 * the picker's colour. The dialog stores nothing and doesn't close itself; the caller does both in
 * its callbacks.
 */
import { use, useState } from "react";
import { HexColorPicker } from "react-colorful";
import { Pressable, ScrollView, StyleSheet, View, type ViewStyle } from "react-native";
import "./custom-color-dialog.css";
import { isHexColor } from "../../i18n/custom-files";
import { LocaleContext } from "../../i18n/providers";
import { AppDialog } from "../../widgets/app-dialog";
import { AppDialogTitle } from "../../widgets/app-dialog-title";
import { AppTextInput } from "../../widgets/app-text-input";
import { Button, DialogActions, Divider, useAppTheme } from "../../widgets/kit";
import { BUILT_IN_SWATCHES } from "./custom-theme-colors";

export interface CustomColorDialogProps {
  label: string;
  /**
   * Read only when the dialog mounts. A caller that moves on to another colour has to mount it
   * anew, for instance with a `key`.
   */
  value: string;
  /**
   * Called only with text that passed `isHexColor`, trimmed, and in lower case unless it starts
   * with "#".
   */
  onSave: (color: string) => void;
  onReset: () => void;
  onCancel: () => void;
}

export function CustomColorDialog({ label, value, onSave, onReset, onCancel }: CustomColorDialogProps) {
  const { colors } = useAppTheme();
  const { t } = use(LocaleContext);
  const [text, setText] = useState(value);
  const [error, setError] = useState("");
  // Passed as a function so that the canvas conversion runs for the first render only, not on each
  // keystroke.
  const [picked, setPicked] = useState(() => toPickerColor(value));

  // Upper case makes the text comparable with the swatches, which are in upper case too: "#ff8800"
  // becomes "#FF8800" and marks its swatch as chosen. Text that isn't a colour yet still shows in
  // the field, but the picker stays where it was.
  const change = (next: string) => {
    const color = next.trim().toUpperCase();
    setText(color);
    setError("");
    if (isHexColor(color)) setPicked(toPickerColor(color));
  };
  // Text that fails the check keeps the dialog open with a message, which the next change clears.
  const save = () => {
    if (isHexColor(text)) onSave(toStoredColor(text));
    else setError(t("customSettings.colorHexInvalid"));
  };

  return (
    <AppDialog visible showClose={false} onDismiss={onCancel} style={styles.dialog} testID="dialog-custom-color">
      <AppDialogTitle>{label}</AppDialogTitle>
      <ScrollView style={styles.body}>
        <View style={styles.colors}>
          {/* The picker names its sliders in English only. */}
          <div lang="en" style={{ flex: "1 1 220px" }}>
            <HexColorPicker color={picked} onChange={change} style={{ width: "100%", height: 200 }} />
          </div>
          <View style={styles.swatches}>
            {BUILT_IN_SWATCHES.map((color) => (
              <Pressable
                key={color}
                role="button"
                aria-label={color}
                onPress={() => change(color)}
                style={[
                  styles.swatch,
                  { backgroundColor: color, borderColor: colors.outlineVariant },
                  color === text && [styles.chosen, { outlineColor: colors.onSurface } as object],
                ]}
              />
            ))}
          </View>
        </View>
        <Divider style={styles.divider} />
        <AppTextInput
          label={t("customSettings.hexLabel")}
          value={text}
          onChangeText={change}
          maxLength={7}
          autoCapitalize="characters"
          autoCorrect={false}
          error={error !== ""}
          supportingText={error}
          testID="custom-color-hex"
        />
      </ScrollView>
      <DialogActions>
        <Button icon="restore" onPress={onReset} style={styles.reset} testID="custom-color-reset">
          {t("customSettings.resetColorCommon")}
        </Button>
        <Button onPress={onCancel}>{t("common.cancel")}</Button>
        <Button mode="contained" onPress={save} testID="custom-color-save">
          {t("common.save")}
        </Button>
      </DialogActions>
    </AppDialog>
  );
}

/** The picker knows only hexadecimal digits. The browser turns names into them; black stands for what it can't. */
function toPickerColor(color: string): string {
  // A fresh canvas starts with black and ignores a fill style it can't parse, so unknown text
  // reads back as "#000000". A colour reads back normalised: "red" gives "#ff0000". One with
  // transparency reads back as "rgba(…)", has no "#" in front and becomes black as well. Reusing a
  // canvas would return the previous colour for unknown text.
  const canvas = document.createElement("canvas").getContext("2d")!;
  canvas.fillStyle = color;
  const opaque = String(canvas.fillStyle);
  return opaque.startsWith("#") ? opaque : "#000000";
}

/** The theme knows colour names only in lower case. */
function toStoredColor(text: string): string {
  // `change` has put the text in upper case, so a typed name arrives as "RED" and leaves as "red",
  // while "#FF8800" stays as it is.
  const color = text.trim();
  return color.startsWith("#") ? color : color.toLowerCase();
}

const styles = StyleSheet.create({
  dialog: { maxWidth: 600 },
  // The buttons stay in sight on a low window.
  body: { flexGrow: 0, flexShrink: 1, paddingHorizontal: 24 },
  colors: { flexDirection: "row", flexWrap: "wrap", gap: 20 },
  swatches: { flexGrow: 1, flexShrink: 1, flexBasis: 220, flexDirection: "row", flexWrap: "wrap", gap: 4 },
  chosen: { outlineStyle: "solid", outlineWidth: 3 } as ViewStyle,
  swatch: { width: 32, height: 32, borderRadius: 8, borderWidth: 1 },
  divider: { marginVertical: 16 },
  reset: { marginRight: "auto" },
});
