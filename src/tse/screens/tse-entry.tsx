/*
 * Renders one text field of the TSE settings, chosen by its name. A table supplies the fixed part,
 * such as keyboard, hint and secrecy, while value, saved value and error come from the editor's
 * state, and typed text goes back to the editor.
 */
import { use } from "react";
import { StyleSheet, type TextInputProps, View } from "react-native";
import { LocaleContext } from "../../i18n/providers";
import { AppTextInput, isSettingsFieldDirty } from "../../widgets/app-text-input";
import { SecretInput } from "../../widgets/secret-input";
import type { TseEditorState, TseEntryName, TseSettingsEditor } from "./settings-editor";

const TEXT: TextInputProps = { autoCapitalize: "none", autoCorrect: false };
const PORT: TextInputProps = { keyboardType: "number-pad" };

/**
 * The Record type demands a row for each TseEntryName, so a new name doesn't compile until it has
 * one here.
 */
const ENTRIES: Record<TseEntryName, { hint?: string; input: TextInputProps; isSecret?: true }> = {
  serverHost: { input: TEXT },
  serverPort: { hint: "tse.serverPortHint", input: PORT },
  bindPin: { hint: "tse.bindPinHint", input: TEXT, isSecret: true },
  cashRegisterId: { hint: "tse.cashRegisterIdHint", input: { ...TEXT, maxLength: 30 } },
  epsonPort: { hint: "tse.epsonPortHint", input: PORT },
  epsonSecretKey: { hint: "tse.epsonSecretKeyHint", input: TEXT, isSecret: true },
  epsonTimeAdminPin: { hint: "tse.epsonTimeAdminPinHint", input: TEXT, isSecret: true },
  epsonAdminPin: { hint: "tse.epsonAdminPinHint", input: TEXT, isSecret: true },
  epsonPuk: { hint: "tse.epsonPukHint", input: TEXT, isSecret: true },
};

export interface TseEntryProps {
  name: TseEntryName;
  editor: TseSettingsEditor;
  state: TseEditorState;
  testID?: string;
}

export function TseEntry({ name, editor, state, testID }: TseEntryProps) {
  const { t } = use(LocaleContext);
  const { hint, input, isSecret } = ENTRIES[name];
  // Both widgets take the same props below, so a secret row differs only in the widget that draws
  // it.
  const Input = isSecret ? SecretInput : AppTextInput;
  // A message takes the place of the hint under the field. Without one the hint shows, and a row
  // with neither, such as serverHost, has no supporting text.
  const error = state.entryErrors[name];
  return (
    <View style={styles.entry}>
      <Input
        {...input}
        label={t(`tse.${name}`)}
        value={state.entries[name]}
        onChangeText={(text) => editor.changeEntry(name, text)}
        dirty={isSettingsFieldDirty(state.entries[name], state.saved[name])}
        disableAutofill
        error={Boolean(error)}
        supportingText={error || (hint && t(hint))}
        testID={testID}
      />
    </View>
  );
}

// The label stands half above its field, close below the hint of the one before.
const styles = StyleSheet.create({ entry: { paddingTop: 5 } });
