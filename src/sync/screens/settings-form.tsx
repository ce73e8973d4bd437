/*
 * Draws the sync settings screen from one SyncSettingsEditor, whose state flows down and whose
 * handlers are called back by the fields and buttons. A stored token decides between two sections:
 * editable entries with save and pair buttons, or a read-only view with an unpair button. The
 * pairing dialog and the snackbar stand beside that section and share the same editor. When the
 * editor's token changes, the section changes with it, without any navigation.
 */
import { use } from "react";
import { StyleSheet, type TextInputProps, View } from "react-native";
import { LocaleContext } from "../../i18n/providers";
import { AppSnackbar } from "../../widgets/app-snackbar";
import { AppTextInput, isSettingsFieldDirty } from "../../widgets/app-text-input";
import { ErrorText } from "../../widgets/error-text";
import { FormCard } from "../../widgets/form-card";
import { FormHeading } from "../../widgets/form-heading";
import { Button, useAppTheme } from "../../widgets/kit";
import { ReadOnlyField } from "../../widgets/read-only-field";
import { SettingsFormScroll } from "../../widgets/settings-form-scroll";
import { useStateHolder } from "../../widgets/use-state-holder";
import { PairDialog, type PairDialogProps } from "./pair-dialog";
import { type SyncEntryName, SyncSettingsEditor } from "./settings-editor";

interface Entry {
  name: SyncEntryName;
  /**
   * A translation key, as is the hint. The texts are looked up while rendering, so they follow the
   * current language.
   */
  label: string;
  /**
   * Shown only while the entry has no error, since both use the same line below the field.
   */
  hint?: string;
  /**
   * Spread before the other props, so it cannot replace the value, the label or the change handler
   * set in ServerEntries.
   */
  input: TextInputProps;
}

/**
 * The order here is the order on the screen. Each name is at once the React key, the test id and
 * the index into entries, saved and entryErrors, so it has to match SyncEntryName.
 */
const ENTRIES: readonly Entry[] = [
  { name: "synchost", label: "sync.host", input: { autoCapitalize: "none", autoCorrect: false } },
  { name: "syncport", label: "sync.port", input: { keyboardType: "number-pad" } },
  {
    name: "synccert",
    label: "sync.certificateFull",
    hint: "sync.certificateSupport",
    input: { multiline: true, numberOfLines: 8, autoCapitalize: "none", autoCorrect: false },
  },
];

export function SyncSettingsForm() {
  const { t } = use(LocaleContext);
  const [editor, state] = useStateHolder(() => new SyncSettingsEditor());
  // A token of nothing but blanks counts as unpaired.
  const isPaired = state.syncauthtoken.trim() !== "";
  // Two different component types: React unmounts one section and mounts the other when pairing
  // changes. State that must outlast the switch therefore belongs in the editor.
  const Section = isPaired ? PairedServer : ServerEntries;
  // Dialog and snackbar are kept out of the section. Inside it, the message about a successful
  // pairing would vanish along with the entries it replaces.
  return (
    <>
      <SettingsFormScroll>
        <FormHeading
          title={t("sync.title")}
          description={t(isPaired ? "sync.descriptionPaired" : "sync.descriptionUnpaired")}
        />
        <Section editor={editor} state={state} />
      </SettingsFormScroll>
      <PairDialog editor={editor} state={state} />
      <AppSnackbar visible={state.snackbar !== ""} onDismiss={editor.dismissSnackbar}>
        {state.snackbar}
      </AppSnackbar>
    </>
  );
}

function ServerEntries({ editor, state }: PairDialogProps) {
  const { t } = use(LocaleContext);
  const { entries, saved, entryErrors, saving, pairing } = state;
  // Either action blocks both buttons, so a save and a pairing cannot be started side by side from
  // here. The spinner on the save button follows saving alone.
  const isBusy = saving || pairing;
  return (
    <FormCard isHeadless>
      {ENTRIES.map(({ name, label, hint, input }) => (
        <View key={name} style={styles.entry}>
          <AppTextInput
            {...input}
            label={t(label)}
            value={entries[name]}
            onChangeText={(text) => editor.changeEntry(name, text)}
            dirty={isSettingsFieldDirty(entries[name], saved[name])}
            disableAutofill
            error={Boolean(entryErrors[name])}
            supportingText={entryErrors[name] || (hint && t(hint))}
            testID={name}
          />
        </View>
      ))}
      <View style={styles.buttons}>
        <Button
          mode="contained"
          icon="content-save"
          loading={saving}
          disabled={isBusy}
          onPress={editor.onSave}
          testID="sync-save"
        >
          {t("common.save")}
        </Button>
        <Button mode="contained-tonal" icon="link" disabled={isBusy} onPress={editor.openPairDialog} testID="sync-pair">
          {t("sync.pair")}
        </Button>
      </View>
      <ErrorText isOutcome text={state.pairError} />
    </FormCard>
  );
}

/**
 * Shows the saved address, not the entries, so a text that was typed but not stored does not pass
 * for the paired server's.
 */
function PairedServer({ editor, state }: PairDialogProps) {
  const { t } = use(LocaleContext);
  const { colors } = useAppTheme();
  const { saved, syncauthtoken, unpairing } = state;
  // Leading blank lines are skipped. A certificate without any text gives undefined, and the field
  // then speaks of the system's authorities instead.
  const firstLine = saved.synccert.split("\n").find((line) => line.trim() !== "");
  return (
    <>
      <FormCard isHeadless>
        <ReadOnlyField label={t("sync.host")} value={saved.synchost} />
        <ReadOnlyField label={t("sync.port")} value={saved.syncport} />
        <ReadOnlyField
          mono
          label={t("sync.certificate")}
          value={firstLine ? t("sync.certificateStored", { firstLine }) : t("sync.certificateSystemCa")}
        />
        <ReadOnlyField
          mono
          label={t("sync.authToken")}
          value={shortenToken(syncauthtoken)}
          supportingText={t("sync.unpairHint")}
        />
      </FormCard>
      <Button
        mode="outlined"
        icon="link-off"
        textColor={colors.error}
        loading={unpairing}
        disabled={unpairing}
        onPress={editor.onUnpair}
        testID="sync-unpair"
      >
        {t("sync.unpair")}
      </Button>
    </>
  );
}

/** Enough to tell two tokens apart, never a whole one. */
function shortenToken(token: string): string {
  // Up to 12 characters the two ends, 8 and 4, would cover the whole token, so only dots are
  // shown. A longer "abcdefghijklmnopqrst" becomes "abcdefgh...qrst".
  return token.length > 12 ? `${token.slice(0, 8)}...${token.slice(-4)}` : "...";
}

/**
 * The buttons wrap, so that long translations move to a second row on a narrow screen.
 */
const styles = StyleSheet.create({
  // The label stands half above its field, close below the hint of the one before.
  entry: { paddingTop: 5 },
  buttons: { flexDirection: "row", flexWrap: "wrap", gap: 8 },
});
