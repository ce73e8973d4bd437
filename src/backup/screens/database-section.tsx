/*
 * Draws the part of the import and export section that deals with the whole database: its version,
 * where former data lie, and the buttons for export, mail, import and reset. It keeps no data of
 * its own apart from whether the reset confirmation is open; the rest comes in as the editor's
 * state, and presses go back to the editor's methods. Export, mail and import start at once,
 * whereas a reset starts only after a confirmation. An import may stop halfway to ask about
 * missing receipts, and the answer given here lets it go on.
 */
import { use, useState } from "react";
import { StyleSheet } from "react-native";
import { formatDateTime } from "../../i18n/format";
import { LocaleContext } from "../../i18n/providers";
import { ConfirmDialog } from "../../widgets/confirm-dialog";
import { ErrorText } from "../../widgets/error-text";
import { FormCard } from "../../widgets/form-card";
import { Button, Text, useAppTheme } from "../../widgets/kit";
import { ReadOnlyField } from "../../widgets/read-only-field";
import { isBackupEmailConfigured } from "../mail/delivery";
import type { DatabaseEditor, DatabaseEditorState } from "./database-editor";

/**
 * The state must be the one of this same editor, passed anew by the parent after each change,
 * since nothing here subscribes to it.
 */
export interface DatabaseSectionProps {
  editor: DatabaseEditor;
  state: DatabaseEditorState;
}

export function DatabaseSection({ editor, state }: DatabaseSectionProps) {
  const { t } = use(LocaleContext);
  const { colors } = useAppTheme();
  const [isConfirmOpen, setIsConfirmOpen] = useState(false);
  const { running, exportPath, formerData, failure, dbVersion } = state;
  // One running action disables all four buttons, while the spinner shows only on the button whose
  // name stands in running.
  const isBusy = running !== null;
  // Asked again at each render, without a subscription: mail settings changed elsewhere show up
  // with the next render.
  const canMail = isBackupEmailConfigured();
  return (
    <FormCard isHeadless>
      <ReadOnlyField mono label={t("importExport.dbVersion")} value={dbVersion} />
      {formerData !== "" && (
        <Text role="status" variant="bodyMedium" selectable style={styles.breakable} testID="database-former">
          {formerData}
        </Text>
      )}
      <Button
        mode="contained"
        icon="download"
        loading={running === "export"}
        disabled={isBusy}
        onPress={editor.onExport}
        testID="database-export"
      >
        {t("importExport.exportButton")}
      </Button>
      {exportPath !== "" && <ReadOnlyField mono label={t("importExport.savedPath")} value={exportPath} />}
      <Button
        mode="outlined"
        icon="email-outline"
        loading={running === "mail"}
        disabled={isBusy || !canMail}
        onPress={editor.onMail}
        testID="database-mail"
      >
        {t("importExport.emailBackupButton")}
      </Button>
      {!canMail && (
        <Text variant="bodySmall" style={{ color: colors.onSurfaceVariant }}>
          {t("importExport.emailBackupHint")}
        </Text>
      )}
      <Button
        mode="outlined"
        icon="upload"
        loading={running === "import"}
        disabled={isBusy}
        onPress={editor.onImport}
        testID="database-import"
      >
        {t("importExport.importButton")}
      </Button>
      <Button
        mode="outlined"
        icon="database-remove"
        textColor={colors.error}
        loading={running === "reset"}
        disabled={isBusy}
        onPress={() => setIsConfirmOpen(true)}
        testID="database-reset"
      >
        {t("importExport.resetDatabaseButton")}
      </Button>
      <ErrorText isOutcome text={failure} testID="database-failure" />
      <ConfirmDialog
        visible={isConfirmOpen}
        onAnswer={(isConfirmed) => {
          // The dialog closes whatever the answer is, and before the reset starts, so progress and
          // outcome appear in the section behind it.
          setIsConfirmOpen(false);
          // The promise can be dropped because the editor's run catches errors of the reset and
          // puts them into the failure text.
          if (isConfirmed) void editor.onReset();
        }}
        icon="database-remove"
        title={t("importExport.resetDatabaseConfirmTitle")}
        paragraphs={[t("importExport.resetDatabaseConfirmMessage"), t("databaseReset.copyFirst")]}
        confirmLabel={t("importExport.resetDatabaseButton")}
        testID="dialog-reset-confirm"
        confirmTestID="database-reset-confirm"
      />
      <ImportQuestion missing={state.missingReceipts} onAnswer={editor.answerImport} />
    </FormCard>
  );
}

/**
 * onAnswer settles the promise on which the import waits. Until it is called, running stays
 * "import" and the buttons stay disabled, so both confirming and declining have to reach it.
 */
interface ImportQuestionProps {
  missing: DatabaseEditorState["missingReceipts"];
  onAnswer: (isWanted: boolean) => void;
}

function ImportQuestion({ missing, onAnswer }: ImportQuestionProps) {
  const { t, locale } = use(LocaleContext);
  // Null means that no import is asking, so the dialog exists only while a question is open;
  // answerImport sets null again.
  if (!missing) return null;
  const { count, since } = missing;
  return (
    <ConfirmDialog
      visible
      onAnswer={onAnswer}
      icon="upload"
      title={t("importExport.importNewerTitle")}
      paragraphs={[t("importExport.importMissingReceipts", { count, time: formatDateTime(new Date(since), locale) })]}
      confirmLabel={t("importExport.importAnyway")}
      testID="dialog-import-confirm"
      confirmTestID="import-confirm"
    />
  );
}

/**
 * Lets a long path inside the text break anywhere. The cast is there because this is a web style.
 */
const styles = StyleSheet.create({
  breakable: { overflowWrap: "anywhere" } as object,
});
