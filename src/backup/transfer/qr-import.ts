import { refreshCustomLocale } from "../../i18n";
import { findFreshPayment, refuseDuringPayment } from "../../payments/left-payments";
import { listSyncEntries } from "../../storage/settings/sync";
import {
  CUSTOM_LANGUAGE_KEY,
  CUSTOM_THEME_KEY,
  getSetting,
  notifySettingsSaved,
  SUMUP_KEYS,
  TSE_KEYS,
  writeSettings,
} from "../../storage/settings-store";
import { restartSyncService } from "../../sync/service";
import { refreshTheme } from "../../theme/theme-controller";
import { restartTseService } from "../../tse/service";
import { restartS3BackupService } from "../service";
import { describeWrongSetting } from "./qr-checks";
import { groupsForSettingsKeys, SETTINGS_QR_KEYS } from "./qr-groups";
import { clearFormerLogins } from "./qr-logins";
import { filterSettingsByGroups, type GroupChoice, type TransferredSettings } from "./qr-payload";

/**
 * Stores the settings, all or none, and lets the till work by them. Answers the keys that were written. Fails with a
 * message for the user when one of them is wrong.
 */
export function applySettingsQrPayload(settings: TransferredSettings, { groups }: GroupChoice = {}): string[] {
  const given = groups ? filterSettingsByGroups(settings, groups) : settings;
  const wrong = describeWrongSetting(given);
  if (wrong) throw new Error(wrong);
  const chosen = clearFormerLogins(given);
  const keys = SETTINGS_QR_KEYS.filter((key) => Object.hasOwn(chosen, key));
  if (keys.length === 0) return [];
  if (hasOtherCardAccount(chosen)) refuseDuringPayment(findFreshPayment());
  const written = groupsForSettingsKeys(keys);
  const hasTse = written.includes("tse");
  const hasSync = written.includes("sync");
  writeSettings([
    ...keys.map((key) => [key, chosen[key]] as const),
    ...(hasSync ? listSyncEntries(chosen) : []),
    // The other till's login is its own: this one has to log in to the TSE anew.
    ...(hasTse ? [[TSE_KEYS.authToken, ""] as const] : []),
  ]);
  if (hasTse) restartTseService();
  if (hasSync) restartSyncService();
  if (keys.includes(CUSTOM_LANGUAGE_KEY)) refreshCustomLocale();
  if (keys.includes(CUSTOM_THEME_KEY)) refreshTheme();
  notifySettingsSaved("qrImport");
  if (written.includes("s3backup")) restartS3BackupService();
  return hasTse ? [...keys, TSE_KEYS.authToken] : keys;
}

/** Unlike the settings form, an import doesn't ask the card service whether a new key belongs to the same account. */
function hasOtherCardAccount(settings: TransferredSettings): boolean {
  const isOther = (key: string) => Object.hasOwn(settings, key) && settings[key]!.trim() !== getSetting(key).trim();
  return [SUMUP_KEYS.merchantCode, SUMUP_KEYS.apiKey].some(isOther);
}
