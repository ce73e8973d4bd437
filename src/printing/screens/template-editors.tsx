/*
 * Renders a text field for each receipt template, with buttons to preview it and to put the
 * default back. All texts live in the TemplatesEditor that is passed in: the components subscribe
 * to it, send changes to it and keep no state of their own. Nothing is stored from here.
 */
import { use, useSyncExternalStore } from "react";
import { StyleSheet, type TextStyle, View } from "react-native";
import { LocaleContext } from "../../i18n/providers";
import { AppTextInput, isSettingsFieldDirty } from "../../widgets/app-text-input";
import { FormHeading } from "../../widgets/form-heading";
import { Button, Text, useAppTheme } from "../../widgets/kit";
import { normalizeTemplateForStorage } from "../text/templates";
import { ReceiptTemplatePreviewDialog } from "./template-preview-dialog";
import { TEMPLATES, type TemplatesEditor } from "./templates-editor";

export { TemplatesEditor, type TemplateTexts } from "./templates-editor";

/** Title, the three editors and their preview; the form itself has the Save button. */
export function TemplateEditors({ editor }: { editor: TemplatesEditor }) {
  const { t } = use(LocaleContext);
  // React compares snapshots by identity, so getState has to return the same object until
  // something changes. Both functions are passed without their object and must work that way.
  const { preview } = useSyncExternalStore(editor.subscribe, editor.getState);
  // The dialog exists only while a preview is set. Closing it clears the preview in the editor,
  // which unmounts the dialog.
  return (
    <>
      <FormHeading isGroup title={t("printer.templatesTitle")} description={t("printer.templatesDescription")} />
      {TEMPLATES.map((template) => (
        <TemplateEditor key={template.field} editor={editor} template={template} />
      ))}
      {preview && (
        <ReceiptTemplatePreviewDialog
          visible
          onDismiss={editor.closePreview}
          title={t(`printer.${preview.field}`)}
          kind={preview.kind}
          template={preview.template}
        />
      )}
    </>
  );
}

/**
 * One template with its heading, hint, field and buttons. Labels and test ids are built from the
 * field name, so a new template needs texts under that name and under the same name with Hint.
 */
function TemplateEditor({ editor, template }: { editor: TemplatesEditor; template: (typeof TEMPLATES)[number] }) {
  const { t } = use(LocaleContext);
  const { colors } = useAppTheme();
  // This is the state of all templates, so a change to one of them renders the others again as
  // well.
  const { entries, saved } = useSyncExternalStore(editor.subscribe, editor.getState);
  const { field, defaultText } = template;
  const text = entries[field];
  // Normalizing gives an empty text for a template that equals its default. A blank field is ruled
  // out first, so Reset stays enabled there and can bring the default back.
  const isDefault = text.trim() !== "" && normalizeTemplateForStorage(text, defaultText) === "";
  // Reset goes through changeEntry like typing does: it replaces the text in the field, and
  // storage changes only with Save. The dirty mark compares the field with the saved text.
  return (
    <View style={styles.editor}>
      <Text variant="titleSmall">{t(`printer.${field}`)}</Text>
      <Text variant="bodySmall" style={{ color: colors.onSurfaceVariant }}>
        {t(`printer.${field}Hint`)}
      </Text>
      <AppTextInput
        aria-label={t(`printer.${field}`)}
        value={text}
        onChangeText={(changed) => editor.changeEntry(field, changed)}
        dirty={isSettingsFieldDirty(text, saved[field])}
        multiline
        numberOfLines={14}
        autoCapitalize="none"
        autoCorrect={false}
        spellCheck={false}
        style={styles.template}
        testID={`template-${field}`}
      />
      <View style={styles.actions}>
        <Button
          mode="outlined"
          compact
          icon="eye-outline"
          onPress={() => editor.openPreview(template)}
          testID={`receipt-template-preview-${field}`}
        >
          {t("printer.previewTemplate")}
        </Button>
        <Button
          mode="outlined"
          compact
          icon="restore"
          disabled={isDefault}
          onPress={() => editor.changeEntry(field, defaultText)}
        >
          {t("printer.resetTemplate")}
        </Button>
      </View>
    </View>
  );
}

const styles = StyleSheet.create({
  editor: { gap: 8, paddingBottom: 12 },
  template: { minHeight: 220, fontFamily: "monospace", fontSize: 13, lineHeight: 18 } as TextStyle,
  actions: { flexDirection: "row", flexWrap: "wrap", gap: 8 },
});
