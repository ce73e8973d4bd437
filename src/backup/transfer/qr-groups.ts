/*
 * Defines which settings may travel by QR code and how they are bundled into groups that a user
 * can choose. The id and key lists derive from one table, so a key added there is exported,
 * accepted and stored without further lists to maintain. The functions translate between groups
 * and keys in both directions.
 */
import {
  BASE_INFO_KEYS,
  CUSTOM_LANGUAGE_KEY,
  CUSTOM_THEME_KEY,
  EMAIL_KEYS,
  S3_BACKUP_KEYS,
  SUMUP_KEYS,
  SYNC_KEYS,
  TSE_KEYS,
} from "../../storage/settings-keys";

/**
 * The receipt counter is taken out of the shop's data, so that it travels only when its own group
 * is chosen.
 */
const { receiptNextNumber, ...SHOP_KEYS } = BASE_INFO_KEYS;

/** What travels from till to till, in the order in which it is written and stored. */
export const SETTINGS_QR_GROUPS = {
  baseinfo: Object.values(SHOP_KEYS),
  email: Object.values(EMAIL_KEYS),
  tse: [TSE_KEYS.serverHost, TSE_KEYS.serverPort, TSE_KEYS.bindPin, TSE_KEYS.cashRegisterId],
  sync: [SYNC_KEYS.host, SYNC_KEYS.port, SYNC_KEYS.cert, SYNC_KEYS.authToken, SYNC_KEYS.mandantId],
  sumup: [SUMUP_KEYS.merchantCode, SUMUP_KEYS.apiKey, SUMUP_KEYS.readerId],
  s3backup: Object.values(S3_BACKUP_KEYS),
  txcnt: [receiptNextNumber],
  customlang: [CUSTOM_LANGUAGE_KEY],
  customtheme: [CUSTOM_THEME_KEY],
} satisfies Record<string, readonly string[]>;

export type SettingsQrGroup = keyof typeof SETTINGS_QR_GROUPS;

export const SETTINGS_QR_GROUP_IDS = Object.keys(SETTINGS_QR_GROUPS) as SettingsQrGroup[];
export const SETTINGS_QR_KEYS: readonly string[] = Object.values(SETTINGS_QR_GROUPS).flat();

/** In their usual order, each once. None given: all; what is no group is left out. */
export function normalizeSettingsQrGroups(groups?: readonly unknown[] | null): SettingsQrGroup[] {
  if (!groups) return [...SETTINGS_QR_GROUP_IDS];
  // ["TSE", "email", "tse"] becomes ["email", "tse"]. An empty list stays empty and doesn't mean
  // all.
  const wanted = new Set(groups.map((group) => String(group).toLowerCase()));
  return SETTINGS_QR_GROUP_IDS.filter((id) => wanted.has(id));
}

export function settingsKeysForGroups(groups?: readonly unknown[] | null): Set<string> {
  return new Set(normalizeSettingsQrGroups(groups).flatMap((id): readonly string[] => SETTINGS_QR_GROUPS[id]));
}

export function groupsForSettingsKeys(keys: readonly string[]): SettingsQrGroup[] {
  // One key is enough for its group to count, so a group may be listed though most of its settings
  // are absent.
  return SETTINGS_QR_GROUP_IDS.filter((id) => SETTINGS_QR_GROUPS[id].some((key: string) => keys.includes(key)));
}
