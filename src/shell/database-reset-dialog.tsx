/*
 * Tells the user what is wrong with the local database and offers to reset it. The dialog moves
 * through three states: armed, resetting, and then either done, with the place of the kept copy,
 * or disarmed after a failure, with the reason in a snackbar. `copy` doubles as the mark of
 * success: once it is filled, the body changes and a required reset lets the dialog go.
 */
import { use, useState } from "react";
import { ScrollView, StyleSheet, View } from "react-native";
import { describeResetFailure } from "../i18n/failure-text";
import { LocaleContext } from "../i18n/providers";
import { resetLocalDatabase } from "../storage/database-reset";
import { AppSnackbar } from "../widgets/app-snackbar";
import { Button, Text, useAppTheme } from "../widgets/kit";
import { PosDialog } from "../widgets/pos-dialog";

export interface DatabaseResetDialogProps {
  visible: boolean;
  errors: readonly string[];
  /** The till can't work on what is there: the dialog stays until the reset has succeeded. */
  isResetRequired: boolean;
  onDismiss: () => void;
}

/** Opens armed: its first press resets. After that, a reset needs two presses. */
export function DatabaseResetDialog({ visible, errors, isResetRequired, onDismiss }: DatabaseResetDialogProps) {
  const { colors } = useAppTheme();
  const { t } = use(LocaleContext);
  const [isResetting, setIsResetting] = useState(false);
  const [isArmed, setIsArmed] = useState(true);
  const [message, setMessage] = useState("");
  /** Where the old data lie; empty before a reset. */
  const [copy, setCopy] = useState("");
  const [wasVisible, setWasVisible] = useState(visible);
  // The component stays mounted while hidden, so its state outlives a closing. Setting state
  // during render makes React render again before anything is shown, so a reopened dialog never
  // flashes the old result or message. The comparison with `wasVisible` ends the loop: after
  // `setWasVisible` both are equal.
  if (visible !== wasVisible) {
    setWasVisible(visible);
    setIsResetting(false);
    setIsArmed(true);
    setMessage("");
    setCopy("");
  }

  // Runs only from the armed button, which is disabled meanwhile, so two resets can't overlap. A
  // failure is turned into a message instead of being thrown, so the last two lines run in both
  // cases. After a failure the button is disarmed: the next press only arms it and brings back the
  // warning, and the one after that resets.
  const reset = async () => {
    setIsResetting(true);
    setMessage("");
    try {
      setCopy(await resetLocalDatabase());
    } catch (error) {
      setMessage(describeResetFailure(error));
    }
    setIsResetting(false);
    setIsArmed(false);
  };

  // Nobody leaves during a reset. Otherwise an optional reset can be left at any time, a required
  // one only with a copy: after a failed required reset `copy` is still empty, so the dialog has
  // neither a close button nor a cancel button.
  const canLeave = !isResetting && (!isResetRequired || copy !== "");
  // Empty entries are dropped, so a list of nothing but these shows no details heading.
  const problems = errors.filter(Boolean);
  const body = copy ? (
    <View style={styles.body}>
      <Text variant="titleMedium">{t("importExport.resetDatabaseDone")}</Text>
      <Text variant="bodyMedium" selectable testID="database-reset-copy">
        {t("databaseReset.copyKept", { place: copy })}
      </Text>
      <Text variant="bodyMedium">{t("databaseReset.setUpAgain")}</Text>
    </View>
  ) : (
    <View style={styles.body}>
      <Text variant="bodyMedium">{t("databaseReset.description")}</Text>
      {problems.length > 0 && (
        <>
          <Text variant="titleSmall">{t("databaseReset.detailsTitle")}</Text>
          <ScrollView style={styles.details} testID="database-reset-details">
            {problems.map((problem, index) => (
              <Text key={problem} variant="bodySmall" testID={`database-reset-detail-${index}`}>
                • {problem}
              </Text>
            ))}
          </ScrollView>
        </>
      )}
      <Text variant="bodyMedium">{t("databaseReset.copyFirst")}</Text>
      {isArmed && (
        <Text variant="bodyMedium" style={{ color: colors.error }}>
          {t("importExport.resetDatabaseConfirmMessage")}
        </Text>
      )}
      <View style={styles.buttons}>
        {!isResetRequired && (
          <Button mode="outlined" onPress={onDismiss} disabled={isResetting} testID="database-reset-cancel">
            {t("common.cancel")}
          </Button>
        )}
        <Button
          mode={isArmed ? "contained" : "outlined"}
          icon="database-refresh"
          buttonColor={isArmed ? colors.error : undefined}
          textColor={isArmed ? colors.onError : colors.error}
          loading={isResetting}
          disabled={isResetting}
          onPress={isArmed ? reset : () => setIsArmed(true)}
          testID="database-reset-confirm"
        >
          {t("importExport.resetDatabaseButton")}
        </Button>
      </View>
    </View>
  );

  return (
    <>
      <PosDialog
        visible={visible}
        onDismiss={onDismiss}
        dismissable={canLeave}
        showClose={canLeave}
        title={t("databaseReset.title")}
        titleIcon="database-alert"
        testID="dialog-database-reset"
        maxWidth={({ portrait }) => (portrait ? 440 : 600)}
      >
        {body}
      </PosDialog>
      <AppSnackbar visible={visible && message !== ""} onDismiss={() => setMessage("")}>
        {message}
      </AppSnackbar>
    </>
  );
}

/**
 * The cap on `details` makes a long list of problems scroll in its own box instead of pushing the
 * buttons down.
 */
const styles = StyleSheet.create({
  body: { gap: 12 },
  details: { maxHeight: 160 },
  buttons: { flexDirection: "row", flexWrap: "wrap", justifyContent: "flex-end", gap: 8 },
});
