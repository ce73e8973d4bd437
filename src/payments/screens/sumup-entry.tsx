/*
 * Draws one text field of the card payment settings, whichever entry it is given. A table supplies
 * keyboard behaviour, hint and style by the entry's name, while value, error and saved text come
 * from the editor's state. Typing goes back through `editor.type`, which may shorten the text
 * before it is shown again.
 */
import { use } from "react";
import { StyleSheet, type TextInputProps, type TextStyle, View } from "react-native";
import { LocaleContext } from "../../i18n/providers";
import { AppTextInput, isSettingsFieldDirty } from "../../widgets/app-text-input";
import { SecretInput } from "../../widgets/secret-input";
import type { SumUpEditorState, SumUpEntryName, SumUpSettingsEditor } from "./settings-editor";

/**
 * Keys, certificates and paths depend on upper and lower case, so the keyboard must not change
 * what is typed.
 */
const TEXT: TextInputProps = { autoCapitalize: "none", autoCorrect: false };
/**
 * Only steers the on-screen keyboard. Lower-case letters can still arrive, which is why the editor
 * converts the pairing code itself.
 */
const CODE: TextInputProps = { autoCapitalize: "characters", autoCorrect: false };
const PEM: TextInputProps = { ...TEXT, multiline: true, numberOfLines: 4 };
/** Browsers mask only single lines by themselves. */
const MASKED = { WebkitTextSecurity: "disc" } as TextStyle;

/**
 * The record type demands a row for each entry name, so a new name without one doesn't compile.
 * The 500 matches the limit that the editor checks when adding a reader.
 */
const ENTRIES: Record<SumUpEntryName, { input: TextInputProps; hint?: string; style?: TextStyle }> = {
  merchantCode: { input: CODE, hint: "sumup.merchantCodeHint" },
  apiKey: { input: TEXT, hint: "sumup.apiKeyHint" },
  webhook: { input: { ...TEXT, keyboardType: "url" }, hint: "sumup.webhookHint" },
  iotEndpoint: { input: TEXT, hint: "sumup.iotEndpointHint" },
  iotCert: { input: PEM, hint: "sumup.iotCertHint" },
  iotKey: { input: PEM, hint: "sumup.iotKeyHint", style: MASKED },
  iotCa: { input: PEM, hint: "sumup.iotCaHint" },
  pairingCode: { input: CODE, hint: "sumup.pairingCodeHint" },
  readerName: { input: { autoCapitalize: "sentences", autoCorrect: false, maxLength: 500 } },
};

export interface SumUpSectionProps {
  editor: SumUpSettingsEditor;
  state: SumUpEditorState;
}

export function SumUpEntry({ name, editor, state }: SumUpSectionProps & { name: SumUpEntryName }) {
  const { t } = use(LocaleContext);
  const { input, hint, style } = ENTRIES[name];
  // Already a finished text, unlike the hint, which is a translation key. While there is an error,
  // it takes the hint's place.
  const error = state.entryErrors[name];
  const Input = name === "apiKey" ? SecretInput : AppTextInput;
  return (
    <View style={styles.entry}>
      <Input
        {...input}
        label={t(`sumup.${name}`)}
        value={state.entries[name]}
        onChangeText={(text) => editor.type(name, text)}
        dirty={isSettingsFieldDirty(state.entries[name], state.saved[name])}
        disableAutofill
        error={Boolean(error)}
        supportingText={error || (hint && t(hint))}
        style={style}
        testID={`sumup-${name}`}
      />
    </View>
  );
}

// The label stands half above its field, close below the hint of the one before.
const styles = StyleSheet.create({ entry: { paddingTop: 5 } });
