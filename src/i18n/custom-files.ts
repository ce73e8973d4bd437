/*
 * Writes and reads the files in which users keep their own language texts and themes, and hands
 * files to and from the device. An export wraps the content in an envelope with a version number;
 * the parsers unwrap it, check its structure and return either the content or an error code,
 * without throwing for malformed JSON. Saving and picking go through the native SettingsFile
 * module and reject with a coded error where it is absent. Picking returns raw text, which still
 * has to go through one of the parsers.
 */
import { isRecord, parseJson } from "../base/values";
import { nativeModule } from "../platform/platform";
import type { SavedFile } from "../platform/settings-file";
import type { ThemePalette } from "../theme/palettes";
import { collectCatalogKeys } from "./catalog-path";
import type { TranslationCatalog } from "./catalogs";

export { collectCatalogKeys, deleteByPath, getByPath, setByPath } from "./catalog-path";
export { BUILT_IN_LANGUAGE_CATALOGS } from "./locale";

/**
 * Shared by both builders and by readContent. Raising it makes files exported with the old number
 * fail as "invalid", unless readContent learns to accept them.
 */
const FORMAT_VERSION = 1;

/**
 * "invalidJson" means that the text could not be parsed; "invalid" means that it parsed but does
 * not have the required structure.
 */
export type CustomFileError = "invalidJson" | "invalid";
/**
 * Checking ok first lets the compiler know which side is present: the content lies directly beside
 * ok, not in a field of its own.
 */
export type CustomFileResult<Content> = ({ ok: true } & Content) | { ok: false; error: CustomFileError };

/**
 * The key names must equal those that parseLanguageExport passes to readContent, or an exported
 * file could not be read back as an envelope.
 */
export function buildLanguageExport(catalog: TranslationCatalog) {
  return { orvaneLanguage: FORMAT_VERSION, catalog };
}

export function buildThemeExport(palette: Partial<ThemePalette>) {
  return { orvaneTheme: FORMAT_VERSION, palette };
}

export function parseLanguageExport(fileText: string): CustomFileResult<{ catalog: TranslationCatalog }> {
  const content = readContent(fileText, "orvaneLanguage", "catalog");
  if (!content) return { ok: false, error: "invalidJson" };
  // The key count is needed because {"a":{}} has a valid structure but holds no text at all. Empty
  // groups beside a text are accepted.
  if (!isCatalog(content.value) || collectCatalogKeys(content.value).length === 0) {
    return { ok: false, error: "invalid" };
  }
  return { ok: true, catalog: content.value };
}

export function parseThemeExport(fileText: string): CustomFileResult<{ palette: Partial<ThemePalette> }> {
  const content = readContent(fileText, "orvaneTheme", "palette");
  if (!content) return { ok: false, error: "invalidJson" };
  if (!isPalette(content.value)) return { ok: false, error: "invalid" };
  return { ok: true, palette: content.value };
}

/** A file may hold the bare content without its envelope. An envelope of another version is no content and gets refused. */
function readContent(fileText: string, versionKey: string, contentKey: string): { value: unknown } | undefined {
  // A missing text becomes "" and so counts as unparsable. Trimming also removes a leading byte
  // order mark, which JSON does not allow as whitespace.
  const value = parseJson(String(fileText ?? "").trim());
  if (value === undefined) return undefined;
  // The wrapper object keeps content that is null or undefined apart from a failed parse. The
  // version is compared strictly: 1 unwraps the content, while 2 or "1" leaves the whole object to
  // be checked as bare content.
  return { value: isRecord(value) && value[versionKey] === FORMAT_VERSION ? value[contentKey] : value };
}

/**
 * Descends through all groups and fails at the first member that is neither text nor group. An
 * empty group passes, since every holds for an empty list.
 */
function isCatalog(value: unknown): value is TranslationCatalog {
  return isRecord(value) && Object.values(value).every((member) => typeof member === "string" || isCatalog(member));
}

/**
 * Roles beyond the four required ones are allowed if they hold text that isn't blank. Colours are
 * not checked here, so "foo" passes as primary.
 */
function isPalette(value: unknown): value is Partial<ThemePalette> {
  if (!isRecord(value)) return false;
  // elevation is set apart because it is a group, not a text, and would fail the check that all
  // other members must pass. Its levels may be empty strings.
  const { elevation, ...roles } = value;
  const isText = (role: unknown) => typeof role === "string" && role.trim() !== "";
  return (
    ["primary", "background", "surface", "onSurface"].every((role) => isText(roles[role])) &&
    Object.values(roles).every(isText) &&
    (elevation === undefined ||
      (isRecord(elevation) && Object.values(elevation).every((level) => typeof level === "string")))
  );
}

/** What the colour editor accepts: three or six hexadecimal digits, or a colour name. */
export function isHexColor(text: unknown): boolean {
  // The pattern is anchored at both ends, so "#abc" passes and "#abcd" doesn't. Names are not
  // looked up: any run of the letters a to z counts as one.
  return typeof text === "string" && /^(#([0-9a-f]{3}|[0-9a-f]{6})|[a-z]+)$/i.test(text.trim());
}

/**
 * The first step splits where a small letter or digit meets a capital: "onSurface" gives "on
 * Surface". The second splits a run of capitals from the word after it: "HTMLText" gives "HTML
 * Text". Dots and letter case stay as they are.
 */
export function prettifyPaletteKey(key: string): string {
  return String(key ?? "")
    .replace(/([a-z0-9])([A-Z])/g, "$1 $2")
    .replace(/([A-Z]+)([A-Z][a-z])/g, "$1 $2")
    .trim();
}

export async function downloadTextFile(
  text: string,
  fileName: string,
  mimeType = "application/json",
): Promise<SavedFile> {
  const files = nativeModule("SettingsFile");
  // Covers both a missing module and a module without this method. As the function is async, the
  // caller gets a rejected promise, not an immediate throw.
  if (!files?.saveTextFile) throw unavailable("Settings file download", "SETTINGS_FILE_DOWNLOAD_UNAVAILABLE");
  return files.saveTextFile(text ?? "", fileName ?? "", mimeType);
}

/**
 * Counterpart of downloadTextFile for binary content. The bytes go to the module unchanged, and
 * savePicker is passed along as false unless the caller sets it.
 */
export async function downloadBytesFile(
  bytes: Uint8Array,
  fileName: string,
  mimeType = "application/octet-stream",
  { savePicker = false }: { savePicker?: boolean } = {},
): Promise<SavedFile> {
  const files = nativeModule("SettingsFile");
  if (!files?.saveBytesFile) throw unavailable("Binary file download", "SETTINGS_FILE_DOWNLOAD_UNAVAILABLE");
  return files.saveBytesFile(bytes, fileName ?? "", mimeType, savePicker);
}

/**
 * Returns the text as the module delivers it, with no check of its content.
 */
export async function pickTextFile(): Promise<string> {
  const files = nativeModule("SettingsFile");
  if (!files?.pickTextFile) throw unavailable("Settings file picker", "SETTINGS_FILE_PICK_UNAVAILABLE");
  return files.pickTextFile();
}

/**
 * Only builds the error; the callers throw it. The code lets them be told apart without comparing
 * messages, though both download functions share one code.
 */
function unavailable(what: string, code: string): Error {
  return Object.assign(new Error(`${what} unavailable`), { code });
}
