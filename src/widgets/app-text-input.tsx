/*
 * Wraps the platform's text input with a label on its border, a suffix or control at the right
 * end, and a line of supporting text. The component takes its own props out and hands the others
 * on to the input. Colours come from one function that weighs disabled, changed and faulty against
 * each other, and a changed field also reports itself as an unsaved entry.
 */
import { type ReactNode, type Ref, useId } from "react";
import { type StyleProp, StyleSheet, TextInput, type TextInputProps, type TextStyle, View } from "react-native";
import { Text, type ThemeColors, useAppTheme } from "./kit";
import { useUnsavedEntry } from "./unsaved-entries";

/**
 * The editable prop is withheld so that disabled alone decides on it, for the input as well as for
 * the look.
 */
export interface AppTextInputProps extends Omit<TextInputProps, "editable" | "style"> {
  ref?: Ref<TextInput>;
  label?: string;
  error?: boolean;
  supportingText?: string;
  disabled?: boolean;
  /** The value differs from the saved one. */
  dirty?: boolean;
  /** A unit or currency at the right end. */
  suffix?: string;
  /** A control at the right end, where there is no suffix. */
  right?: ReactNode;
  disableAutofill?: boolean;
  style?: StyleProp<TextStyle>;
}

/** Marks a field as changed: blanks around the text are no change. */
export function isSettingsFieldDirty(value: unknown, saved: unknown): boolean {
  // Null and undefined equal empty text, and numbers compare by their text: 5 and " 5 " are the
  // same, 5 and "5.0" are not.
  return String(value ?? "").trim() !== String(saved ?? "").trim();
}

export function AppTextInput(props: AppTextInputProps) {
  // Whatever is not named here ends up in input and reaches the TextInput, so a new prop of this
  // component has to be listed too.
  const { label, value, error, supportingText, disabled, dirty, suffix, right, disableAutofill, style, ...input } =
    props;
  const { colors, fonts } = useAppTheme();
  // Ties the supporting text to the input for screen readers; unique for each field, so several
  // can stand on one screen.
  const supportingId = useId();
  const look = getLook(colors, props);
  // A disabled field never counts as unsaved, even if its value differs. The hook runs on every
  // render and receives false instead of being skipped.
  useUnsavedEntry(Boolean(dirty && !disabled));
  // The order of the spreads on the input matters: the caller's props come after the label and
  // autofill defaults and may replace them, while value and editable come last and cannot be
  // replaced that way. A missing value becomes empty text, which keeps the input controlled.
  return (
    <View style={[styles.column, disabled && styles.disabled]}>
      <View>
        {label !== undefined && (
          <View style={[styles.label, { backgroundColor: look.label }]} pointerEvents="none">
            <Text variant="labelSmall" numberOfLines={1} style={{ color: look.labelText }} aria-hidden>
              {label}
            </Text>
          </View>
        )}
        <TextInput
          placeholderTextColor={colors.onSurfaceVariant}
          aria-label={label}
          {...{ "aria-invalid": error || undefined, "aria-describedby": supportingText && supportingId }}
          {...(disableAutofill && getNoAutofill(props))}
          {...input}
          // The web package knows only the newer name, the types only the older one.
          {...(input.blurOnSubmit === false && { submitBehavior: "submit" })}
          value={value ?? ""}
          editable={!disabled}
          style={[
            styles.input,
            { fontFamily: fonts.bodyLarge.fontFamily, color: look.text, borderColor: look.border },
            { outlineColor: error ? colors.error : colors.primary } as TextStyle,
            input.multiline && styles.multiline,
            input.multiline && label !== undefined && styles.multilineWithLabel,
            suffix ? styles.withSuffix : right ? styles.withRight : undefined,
            style,
          ]}
        />
        {suffix ? (
          <View style={styles.suffix} pointerEvents="none">
            <Text variant="bodyLarge" numberOfLines={1} style={{ color: look.text }}>
              {suffix}
            </Text>
          </View>
        ) : (
          right && <View style={styles.right}>{right}</View>
        )}
      </View>
      {supportingText && (
        <Text
          variant="bodySmall"
          nativeID={supportingId}
          style={{ color: error ? colors.error : colors.onSurfaceVariant }}
        >
          {supportingText}
        </Text>
      )}
    </View>
  );
}

/**
 * Disabled wins over dirty, and dirty over the plain look. An error changes only the border here,
 * and not at all on a disabled field.
 */
function getLook(colors: ThemeColors, { disabled, dirty, error }: AppTextInputProps) {
  const labelText = colors.onSurfaceVariant;
  if (disabled) {
    return { text: labelText, border: colors.outlineVariant, label: colors.surfaceContainerLow, labelText };
  }
  // With an error the changed field keeps its text and label colours, so both states stay visible
  // at once.
  if (dirty) {
    const text = colors.onPrimaryContainer;
    return { text, border: error ? colors.error : colors.primary, label: colors.primaryContainer, labelText: text };
  }
  const border = error ? colors.error : colors.outlineVariant;
  return { text: colors.onSurface, border, label: colors.surfaceContainerHigh, labelText };
}

/** Any other masked field has Chromium offer to store the PIN, for everybody who uses the window. */
function getNoAutofill({ secureTextEntry }: AppTextInputProps) {
  // Spread before the caller's own props, so a field can still ask for a particular autoComplete
  // value.
  return {
    autoComplete: secureTextEntry ? "one-time-code" : "off",
    autoCorrect: false,
    textContentType: "none",
    importantForAutofill: "no",
  } as TextInputProps;
}

/**
 * The label sits 7 above the top edge, across the border, and needs its background to cover the
 * line. The right paddings of 40 and 48 keep typed text from running beneath the suffix or
 * control, which are positioned over the input and take no room of their own.
 */
const styles = StyleSheet.create({
  column: { width: "100%", gap: 6 },
  disabled: { opacity: 0.72 },
  label: { position: "absolute", top: -7, left: 14, maxWidth: "85%", paddingHorizontal: 4, borderRadius: 4, zIndex: 1 },
  input: { minHeight: 48, borderWidth: 1, borderRadius: 8, paddingHorizontal: 14, paddingVertical: 10, fontSize: 16 },
  multiline: { minHeight: 160, textAlignVertical: "top" },
  multilineWithLabel: { paddingTop: 22 },
  withSuffix: { paddingRight: 40 },
  withRight: { paddingRight: 48 },
  suffix: { position: "absolute", top: 0, bottom: 0, right: 12, maxWidth: "50%", justifyContent: "center" },
  right: { position: "absolute", top: 0, bottom: 0, right: 6, justifyContent: "center", zIndex: 1 },
});
