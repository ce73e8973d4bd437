/*
 * Draws the e-mail settings as a list of fields with a save button, two test buttons and a help
 * dialog. The fields come from one table, and their values, errors and changes run through an
 * EmailSettingsEditor that this form creates for itself. Typing goes to the editor, whose new
 * state renders the form again, which also decides anew whether the tests are possible. Failures
 * stay below the buttons, while successes appear in a snackbar.
 */
import { use, useState } from "react";
import { StyleSheet, type TextInputProps, View } from "react-native";
import { LocaleContext } from "../../i18n/providers";
import { AppSnackbar } from "../../widgets/app-snackbar";
import { AppTextInput, isSettingsFieldDirty } from "../../widgets/app-text-input";
import { ErrorText } from "../../widgets/error-text";
import { FormCard } from "../../widgets/form-card";
import { FormHeading } from "../../widgets/form-heading";
import { Button, IconButton } from "../../widgets/kit";
import { SecretInput } from "../../widgets/secret-input";
import { SettingsFormScroll } from "../../widgets/settings-form-scroll";
import { useStateHolder } from "../../widgets/use-state-holder";
import { type EmailEntryName, EmailSettingsEditor } from "./email-settings-editor";
import { GmailHelpDialog } from "./gmail-help-dialog";

/**
 * Shared by the three address fields; it only chooses the keyboard and checks nothing.
 */
const ADDRESS: TextInputProps = { keyboardType: "email-address" };
/**
 * The order here is the order on the screen. Each name selects the value, the error, the label key
 * and the test ID at once, so a new setting needs a row here and a text under "email." plus its
 * name.
 */
const ENTRIES: readonly [name: EmailEntryName, input: TextInputProps][] = [
  ["emailSender", ADDRESS],
  ["smtpHost", {}],
  ["smtpPort", { keyboardType: "number-pad" }],
  ["smtpUser", {}],
  ["smtpPassword", {}],
  ["backupEmailReceiver", ADDRESS],
  ["reconciliationEmailReceiver", ADDRESS],
];

export function EmailSettingsForm() {
  const { t } = use(LocaleContext);
  // The editor is made from a factory and belongs to this form, unlike the database editor, which
  // is shared. Entries that were not saved are therefore not kept in a shared place.
  const [editor, state] = useStateHolder(() => new EmailSettingsEditor());
  const [isHelpOpen, setIsHelpOpen] = useState(false);
  const { entries, saved, entryErrors, saving, sendingBackup, sendingReconciliation } = state;
  // True during any of the three actions. It disables all three buttons, while each spinner
  // follows its own flag; the fields stay open for typing.
  const isBusy = editor.isBusy();
  // The snackbar has no flag of its own: a text that is not empty shows it, and dismissing has to
  // empty the text. The canTest calls run during rendering, so they follow the entries with each
  // change.
  return (
    <>
      <SettingsFormScroll>
        <View style={styles.title}>
          <View style={styles.heading}>
            <FormHeading title={t("email.title")} description={t("email.description")} />
          </View>
          <IconButton
            icon="help-circle-outline"
            accessibilityLabel={t("email.gmailHelpA11y")}
            onPress={() => setIsHelpOpen(true)}
            testID="email-help"
          />
        </View>
        <FormCard isHeadless>
          {ENTRIES.map(([name, input]) => {
            // Only the password gets the secret input. Both candidates are imported components, so
            // the choice stays the same between renders and React keeps the field mounted, along
            // with its focus.
            const Input = name === "smtpPassword" ? SecretInput : AppTextInput;
            // A field counts as dirty by comparison with the saved value, so the mark goes once
            // the editor has taken over what was stored. Autofill, capitals and correction are off
            // because they could alter addresses, hosts and user names unnoticed.
            return (
              <Input
                key={name}
                {...input}
                label={t(`email.${name}`)}
                value={entries[name]}
                onChangeText={(text) => editor.changeEntry(name, text)}
                dirty={isSettingsFieldDirty(entries[name], saved[name])}
                disableAutofill
                autoCapitalize="none"
                autoCorrect={false}
                error={Boolean(entryErrors[name])}
                supportingText={entryErrors[name]}
                testID={`email-${name}`}
              />
            );
          })}
          <Button
            mode="contained"
            icon="content-save"
            loading={saving}
            disabled={isBusy}
            onPress={editor.onSave}
            style={styles.save}
            testID="email-save"
          >
            {t("common.save")}
          </Button>
        </FormCard>
        <Button
          mode="outlined"
          icon="email-outline"
          loading={sendingBackup}
          disabled={isBusy || !editor.canTestBackup()}
          onPress={editor.onTestBackup}
          testID="email-test-backup"
        >
          {t("email.testBackupButton")}
        </Button>
        <Button
          mode="outlined"
          icon="email-outline"
          loading={sendingReconciliation}
          disabled={isBusy || !editor.canTestReconciliation()}
          onPress={editor.onTestReconciliation}
          testID="email-test-reconciliation"
        >
          {t("email.testReconciliationButton")}
        </Button>
        <ErrorText isOutcome text={state.failure} testID="email-failure" />
      </SettingsFormScroll>
      <GmailHelpDialog visible={isHelpOpen} onDismiss={() => setIsHelpOpen(false)} />
      <AppSnackbar visible={state.snackbar !== ""} onDismiss={editor.dismissSnackbar}>
        {state.snackbar}
      </AppSnackbar>
    </>
  );
}

/**
 * The heading takes the remaining width, which pushes the help button to the right edge.
 */
const styles = StyleSheet.create({
  title: { flexDirection: "row", alignItems: "flex-start" },
  heading: { flex: 1 },
  save: { alignSelf: "flex-start" },
});
