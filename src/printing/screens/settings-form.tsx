/*
 * Lays out the printer settings and joins two separate state holders, one for printers and one for
 * templates. The Save button hands the template texts to the printer editor, which stores both
 * together and reports back so that the templates reload.
 */
import { use, useState } from "react";
import { LocaleContext } from "../../i18n/providers";
import { AppSnackbar } from "../../widgets/app-snackbar";
import { FormHeading } from "../../widgets/form-heading";
import { Button, Divider } from "../../widgets/kit";
import { SettingsFormScroll } from "../../widgets/settings-form-scroll";
import { useStateHolder } from "../../widgets/use-state-holder";
import { PrinterEditorCard } from "./printer-editor-card";
import { PrinterList } from "./printer-list";
import { PrintersEditor } from "./printers-editor";
import { TemplateEditors, TemplatesEditor } from "./template-editors";
import { ZplPrintersSection } from "./zpl-printers-section";

export function PrinterSettingsForm() {
  const { t } = use(LocaleContext);
  // Created once per mounted form; the state returned beside it re-renders the form on every
  // change.
  const [editor, state] = useStateHolder(() => new PrintersEditor());
  // Held without subscribing, so typing in a template does not re-render the whole form.
  // TemplateEditors subscribes for itself.
  const [templates] = useState(() => new TemplatesEditor());
  // Template texts are collected at the press of Save, not while rendering. The one snackbar also
  // serves the ZPL section, through showMessage.
  return (
    <>
      <SettingsFormScroll maxWidth={720}>
        <FormHeading title={t("printer.title")} description={t("printer.description")} />
        <PrinterList editor={editor} state={state} />
        <PrinterEditorCard editor={editor} state={state} />
        <Divider />
        <ZplPrintersSection onMessage={editor.showMessage} />
        <Divider />
        <TemplateEditors editor={templates} />
        <Button
          mode="contained"
          icon="content-save"
          loading={state.saving}
          disabled={state.saving}
          onPress={() => editor.onSave(templates.getTextsToStore(), templates.reload)}
        >
          {t("common.save")}
        </Button>
      </SettingsFormScroll>
      <AppSnackbar visible={state.snackbar !== ""} onDismiss={editor.dismissSnackbar}>
        {state.snackbar}
      </AppSnackbar>
    </>
  );
}
