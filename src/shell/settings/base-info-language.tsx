/*
 * Lets the user switch between two built-in languages and a custom one, and shows the file buttons
 * that suit the choice. The selected value is read from storage on each render rather than kept in
 * state, so a choice is written there before the locale context hears of it. An uploaded catalog
 * and an edited one take the same path: stored, refreshed, selected. A failed choice is reported
 * through `onError`, while a failed catalog change throws back into the transfer buttons or the
 * key editor, which show their own message.
 */
import { use, useState } from "react";
import { StyleSheet } from "react-native";
import type { TranslationCatalog } from "../../i18n/catalogs";
import { BUILT_IN_LANGUAGE_CATALOGS } from "../../i18n/custom-files";
import { describeFailure } from "../../i18n/failure-text";
import { CUSTOM_LOCALE, type Locale, refreshCustomLocale } from "../../i18n/index";
import { LocaleContext } from "../../i18n/providers";
import { getLanguage, saveBaseInfoSettings } from "../../storage/settings/base-info";
import { getCustomLanguage, setCustomLanguage } from "../../storage/settings/custom";
import { AppDialog } from "../../widgets/app-dialog";
import { AppDialogTitle } from "../../widgets/app-dialog-title";
import { FormHeading } from "../../widgets/form-heading";
import { SegmentedButtons, Text } from "../../widgets/kit";
import { downloadStored, downloadTemplate, LANGUAGE_FILES, uploadFile } from "./custom-file-actions";
import { CustomLanguageKeyEditor } from "./custom-language-key-editor";
import { CustomSettingsTransfer } from "./custom-settings-transfer";

const NAME_KEYS: Record<Locale, string> = {
  en: "baseInfo.languageEn",
  de: "baseInfo.languageDe",
  custom: LANGUAGE_FILES.nameKey,
};

/**
 * The cast checks nothing at run time. Null means that no custom language is stored yet.
 */
const readCustomCatalog = () => getCustomLanguage() as TranslationCatalog | null;

/** Every choice here is stored at once. */
export function BaseInfoLanguage({ onError }: { onError: (message: string) => void }) {
  const { setLocale, t } = use(LocaleContext);
  // A settings QR code may have brought another one than the till speaks.
  const stored = getLanguage();
  // Undefined keeps the editor closed. An empty catalog is truthy, so editing can start with `{}`
  // when nothing is stored.
  const [editedCatalog, setEditedCatalog] = useState<TranslationCatalog>();

  // Saving comes first: if it throws, `setLocale` is not reached and the till keeps its language.
  // The empty message on success clears an earlier error.
  const choose = (language: Locale) => {
    try {
      saveBaseInfoSettings({ language });
      setLocale(language);
      onError("");
    } catch (error) {
      onError(describeFailure(error, t("baseInfo.saveFailed")));
    }
  };
  // `refreshCustomLocale` is handed no catalog, so the new one must be stored before it runs.
  // Nothing is caught here, because the callers need the throw to report the failure.
  const applyCatalog = (catalog: TranslationCatalog) => {
    setCustomLanguage(catalog);
    refreshCustomLocale();
    saveBaseInfoSettings({ language: CUSTOM_LOCALE });
    setLocale(CUSTOM_LOCALE);
  };

  return (
    <>
      <FormHeading isGroup title={t("baseInfo.language")} />
      <SegmentedButtons
        accessibilityLabel={t("baseInfo.language")}
        value={stored}
        onValueChange={choose}
        buttons={(["en", "de", CUSTOM_LOCALE] as const).map((value) => ({
          value,
          label: t(NAME_KEYS[value]),
          testID: `language-${value}`,
        }))}
      />
      {stored === CUSTOM_LOCALE ? (
        <>
          {getCustomLanguage() && <Text variant="bodyMedium">{t("customSettings.customLanguageActive")}</Text>}
          <CustomSettingsTransfer
            key="custom"
            id="custom-language"
            onDownload={() => downloadStored(LANGUAGE_FILES)}
            onUpload={() => uploadFile(LANGUAGE_FILES, ({ catalog }) => applyCatalog(catalog))}
            uploadLabel={t("customSettings.uploadLanguageButton")}
            onEdit={() => setEditedCatalog(readCustomCatalog() ?? {})}
          />
        </>
      ) : (
        <CustomSettingsTransfer
          key={stored}
          id="custom-language"
          items={[
            {
              key: stored,
              label: t(NAME_KEYS[stored]),
              // With "de" stored, this saves the built-in German catalog as
              // `orvane-language-de.json`.
              onDownload: () =>
                downloadTemplate(LANGUAGE_FILES, stored, BUILT_IN_LANGUAGE_CATALOGS[stored], t(NAME_KEYS[stored])),
            },
          ]}
        />
      )}
      {editedCatalog && (
        <AppDialog visible onDismiss={() => setEditedCatalog(undefined)} testID="dialog-custom-language">
          <AppDialogTitle>{t("customSettings.editLanguageTitle")}</AppDialogTitle>
          <CustomLanguageKeyEditor
            catalog={editedCatalog}
            onCatalogChange={(catalog) => {
              // Applied before the state changes: if storing throws, the editor keeps the catalog
              // it had and its dialog stays open.
              applyCatalog(catalog);
              setEditedCatalog(catalog);
            }}
            header={
              <Text variant="bodyMedium" style={styles.description}>
                {t("customSettings.editLanguageDescription")}
              </Text>
            }
          />
        </AppDialog>
      )}
    </>
  );
}

const styles = StyleSheet.create({ description: { paddingBottom: 12 } });
