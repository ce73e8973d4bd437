/*
 * Lets the user pick a theme, download its colours and, for the custom one, upload or edit a
 * palette. The active mode lives in ThemeContext, not here, so a choice shows once setThemeMode
 * has run. Picking a mode goes through the caller's store, while an uploaded or edited palette
 * goes through applyPalette, which saves it and makes the custom theme active. The only state held
 * here is the palette in the open editor.
 */
import { use, useState } from "react";
import { LocaleContext, ThemeContext } from "../../i18n/providers";
import { getCustomTheme, setCustomTheme } from "../../storage/settings/custom";
import { CUSTOM_THEME, saveUiSettings } from "../../storage/settings/ui";
import { BUILT_IN_THEME_PALETTES, THEME_MODES, type ThemeMode } from "../../theme/themes";
import { AppDialog } from "../../widgets/app-dialog";
import { AppDialogTitle } from "../../widgets/app-dialog-title";
import { FormHeading } from "../../widgets/form-heading";
import { SegmentedButtons } from "../../widgets/kit";
import { downloadStored, downloadTemplate, THEME_FILES, uploadFile } from "./custom-file-actions";
import { CustomSettingsTransfer } from "./custom-settings-transfer";
import { CustomThemeColorEditor } from "./custom-theme-color-editor";
import type { CustomPalette } from "./custom-theme-colors";

const LABEL_KEYS: Record<ThemeMode, string> = {
  dark: "ui.themeDark",
  gruvbox: "ui.themeGruvbox",
  light: "ui.themeLight",
  custom: THEME_FILES.nameKey,
};

/**
 * The custom theme is left out, since its description depends on whether a palette is stored.
 */
const DESCRIPTION_KEYS: Record<Exclude<ThemeMode, "custom">, string> = {
  dark: "ui.themeDescriptionDark",
  gruvbox: "ui.themeDescriptionGruvbox",
  light: "ui.themeDescriptionLight",
};

export interface UiThemeProps {
  /** Shows the choice only when it could be stored. */
  store: (fields: { themeMode: ThemeMode }, show: () => void) => void;
}

export function UiTheme({ store }: UiThemeProps) {
  const { t } = use(LocaleContext);
  const { themeMode: activeMode, setThemeMode } = use(ThemeContext);
  const themeMode = activeMode as ThemeMode;
  // Undefined means that the editor is closed. An empty palette counts as open, which lets a user
  // without a stored one begin from {}.
  const [editedPalette, setEditedPalette] = useState<CustomPalette>();

  // The palette is stored first, so the mode is set only after the colours it needs. Nothing is
  // caught here: when a step throws, the later ones don't run and the error reaches the caller.
  const applyPalette = (palette: CustomPalette) => {
    setCustomTheme(palette);
    saveUiSettings({ themeMode: CUSTOM_THEME });
    setThemeMode(CUSTOM_THEME);
  };
  const customDescriptionKey = getCustomTheme() ? "ui.themeDescriptionCustom" : "ui.themeDescriptionCustomEmpty";

  return (
    <>
      <FormHeading
        isGroup
        title={t("ui.theme")}
        description={t(themeMode === CUSTOM_THEME ? customDescriptionKey : DESCRIPTION_KEYS[themeMode])}
      />
      <SegmentedButtons
        accessibilityLabel={t("ui.theme")}
        value={themeMode}
        onValueChange={(mode) => store({ themeMode: mode }, () => setThemeMode(mode))}
        buttons={THEME_MODES.map((value) => ({ value, label: t(LABEL_KEYS[value]), testID: `theme-${value}` }))}
      />
      {themeMode === CUSTOM_THEME ? (
        <CustomSettingsTransfer
          key="custom"
          id="custom-theme"
          onDownload={() => downloadStored(THEME_FILES)}
          onUpload={() => uploadFile(THEME_FILES, ({ palette }) => applyPalette(palette))}
          uploadLabel={t("customSettings.uploadThemeButton")}
          onEdit={() => setEditedPalette(getCustomTheme() ?? {})}
        />
      ) : (
        <CustomSettingsTransfer
          key={themeMode}
          id="custom-theme"
          items={[
            {
              key: themeMode,
              label: t(LABEL_KEYS[themeMode]),
              // With gruvbox active, for example, the file is made from
              // BUILT_IN_THEME_PALETTES.gruvbox and the translated label of that theme.
              onDownload: () =>
                downloadTemplate(THEME_FILES, themeMode, BUILT_IN_THEME_PALETTES[themeMode], t(LABEL_KEYS[themeMode])),
            },
          ]}
        />
      )}
      {editedPalette && (
        <AppDialog visible onDismiss={() => setEditedPalette(undefined)} testID="dialog-custom-theme">
          <AppDialogTitle>{t("customSettings.editThemeTitle")}</AppDialogTitle>
          <CustomThemeColorEditor
            palette={editedPalette}
            onPaletteChange={(palette) => {
              // Each change is applied at once, so closing the dialog takes nothing back.
              applyPalette(palette);
              // The editor gets its palette from this state, so the change has to be put back in
              // here.
              setEditedPalette(palette);
            }}
          />
        </AppDialog>
      )}
    </>
  );
}
