/*
 * Moves a custom language or theme between storage and JSON files. A kind object holds what
 * differs between the two, so the same download and upload steps serve both. Each action returns
 * its success message and throws on failure, which leaves the display of either to the caller.
 */
import {
  buildLanguageExport,
  buildThemeExport,
  type CustomFileResult,
  downloadTextFile,
  parseLanguageExport,
  parseThemeExport,
  pickTextFile,
} from "../../i18n/custom-files";
import { t } from "../../i18n/index";
import { getCustomLanguage, getCustomTheme } from "../../storage/settings/custom";

/** The user's own language or theme, which travels as a file. */
interface CustomFileKind<Content> {
  filePrefix: string;
  /**
   * A translation key, not a text: the kinds are built once at load, and the name is translated
   * when an action runs.
   */
  nameKey: string;
  /**
   * `never` lets builders with different parameter types fit this one field; `saveFile` casts the
   * content to match.
   */
  buildExport: (content: never) => object;
  parse: (fileText: string) => CustomFileResult<Content>;
  readStored: () => object | null;
}

export const LANGUAGE_FILES = {
  filePrefix: "orvane-language",
  nameKey: "customSettings.customLanguage",
  buildExport: buildLanguageExport,
  parse: parseLanguageExport,
  readStored: getCustomLanguage,
};

export const THEME_FILES = {
  filePrefix: "orvane-theme",
  nameKey: "customSettings.customTheme",
  buildExport: buildThemeExport,
  parse: parseThemeExport,
  readStored: getCustomTheme,
};

/** All three resolve to the message that tells the outcome. */
export async function downloadTemplate<Content>(
  kind: CustomFileKind<Content>,
  key: string,
  content: object,
  name: string,
): Promise<string> {
  await saveFile(kind, key, content);
  return t("customSettings.templateDownloaded", { name });
}

export async function downloadStored<Content>(kind: CustomFileKind<Content>): Promise<string> {
  const name = t(kind.nameKey);
  const stored = kind.readStored();
  // Without stored content no file is written.
  if (!stored) throw new Error(t("customSettings.noneStored", { name }));
  await saveFile(kind, "custom", stored);
  return t("customSettings.downloaded", { name });
}

/** `apply` gets only content of a file that was accepted as a whole. */
export async function uploadFile<Content>(
  kind: CustomFileKind<Content>,
  apply: (content: Content) => void,
): Promise<string> {
  // A rejected pick passes through unchanged, so the caller can still recognise its error code.
  const result = kind.parse(await pickTextFile());
  if (!result.ok) throw new Error(t(`customSettings.${result.error}`));
  // If `apply` throws, the success message is not reached.
  apply(result);
  return t("customSettings.uploaded", { name: t(kind.nameKey) });
}

async function saveFile<Content>(kind: CustomFileKind<Content>, key: string, content: object): Promise<void> {
  // The theme kind with the key "custom" gives `orvane-theme-custom.json`, indented by two spaces.
  await downloadTextFile(JSON.stringify(kind.buildExport(content as never), null, 2), `${kind.filePrefix}-${key}.json`);
}
