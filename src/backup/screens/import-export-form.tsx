/*
 * Puts together the settings page for import and export: the database section, the S3 section and
 * the two dialogs that pass settings on by QR code. The database editor is shared and outlives the
 * page, so someone who comes back during an action finds it still running. Its state also disables
 * the other sections and holds the snackbar text, which the QR import uses too.
 */
import { use, useEffect, useState } from "react";
import { LocaleContext } from "../../i18n/providers";
import { AppSnackbar } from "../../widgets/app-snackbar";
import { FormCard } from "../../widgets/form-card";
import { FormHeading } from "../../widgets/form-heading";
import { Button } from "../../widgets/kit";
import { SettingsFormScroll } from "../../widgets/settings-form-scroll";
import { useStateHolder } from "../../widgets/use-state-holder";
import { getDatabaseEditor } from "./database-editor";
import { DatabaseSection } from "./database-section";
import { S3BackupSection } from "./s3-backup-section";
import { SettingsQrExportDialog } from "./settings-qr-export-dialog";
import { SettingsQrImportDialog } from "./settings-qr-import-dialog";

export function ImportExportForm() {
  const { t } = use(LocaleContext);
  const [editor, state] = useStateHolder(getDatabaseEditor);
  // The effect does nothing on arrival and hands over leave as its cleanup. On unmount this
  // answers an open import question with no and, if nothing runs, clears the messages. Writing
  // editor.leave() here would clear them on arrival instead.
  useEffect(() => editor.leave, [editor]);
  // One value for both dialogs, so they cannot be open together.
  const [openDialog, setOpenDialog] = useState<"export" | "import" | null>(null);
  // Covers the actions of the database editor only; an open QR dialog does not set it.
  const isBusy = state.running !== null;
  const closeDialog = () => setOpenDialog(null);
  return (
    <>
      <SettingsFormScroll>
        <FormHeading title={t("importExport.title")} description={t("importExport.description")} />
        <DatabaseSection editor={editor} state={state} />
        <S3BackupSection disabled={isBusy} />
        <FormCard>
          <FormHeading
            isGroup
            title={t("importExport.qrSectionTitle")}
            description={t("importExport.qrSectionDescription")}
          />
          <Button
            mode="contained-tonal"
            icon="qrcode"
            disabled={isBusy}
            onPress={() => setOpenDialog("export")}
            testID="settings-qr-export"
          >
            {t("importExport.qrExportButton")}
          </Button>
          <Button
            mode="outlined"
            icon="qrcode-scan"
            disabled={isBusy}
            onPress={() => setOpenDialog("import")}
            testID="settings-qr-import"
          >
            {t("importExport.qrImportButton")}
          </Button>
        </FormCard>
      </SettingsFormScroll>
      <SettingsQrExportDialog visible={openDialog === "export"} onDismiss={closeDialog} />
      <SettingsQrImportDialog
        visible={openDialog === "import"}
        onDismiss={closeDialog}
        onImported={({ length: count }) => editor.showMessage(t("importExport.qrImported", { count }))}
      />
      <AppSnackbar visible={state.snackbar !== ""} onDismiss={editor.dismissSnackbar}>
        {state.snackbar}
      </AppSnackbar>
    </>
  );
}
