import { getSetting, type SettingEntry, SYNC_KEYS, saveSettings, setSetting, writeSettings } from "../settings-store";
import { getSyncCompanyUuid } from "./sync-bookkeeping";
import { type Given, isBlank, toFlagText, toTrimmedText } from "./values";

export * from "./sync-bookkeeping";

/** The shop that readers take while none is stored. */
export const DEFAULT_MANDANT_ID = "1";

export interface SyncSettings {
  synchost: string;
  syncport: string;
  /** PEM text of the server's own certificate authority. */
  synccert: string;
  /** Empty: not paired. */
  syncauthtoken: string;
  syncmandantid: string;
}

/** The shop that the local catalog and customers belong to; both empty when there is none. */
export interface BoundSyncShop {
  host: string;
  mandantId: string;
}

export function getSyncSettings(): SyncSettings {
  return {
    synchost: getSetting(SYNC_KEYS.host),
    syncport: getSetting(SYNC_KEYS.port),
    synccert: getSetting(SYNC_KEYS.cert),
    syncauthtoken: getSetting(SYNC_KEYS.authToken),
    syncmandantid: getSetting(SYNC_KEYS.mandantId),
  };
}

export function isSyncConfigured(sync: SyncSettings = getSyncSettings()): boolean {
  return ![sync.synchost, sync.syncport, sync.syncauthtoken].some(isBlank);
}

export function isSyncEnabled(): boolean {
  return getSetting(SYNC_KEYS.enabled) !== "0";
}

/** Stores the switch; starting and stopping the engine is the sync engine's part. */
export function setSyncEnabled(flag: boolean): void {
  saveSettings("sync", [[SYNC_KEYS.enabled, toFlagText(Boolean(flag))]]);
}

export function normalizeSyncHost(host: string | null | undefined): string {
  return (host ?? "").trim().toLowerCase();
}

export function getBoundSyncShop(): BoundSyncShop {
  const host = normalizeSyncHost(getSetting(SYNC_KEYS.boundHost));
  if (host) return { host, mandantId: getSetting(SYNC_KEYS.boundMandantId).trim() };
  // Tills that synced before bindings were stored belong to the server that they are connected to.
  const current = normalizeSyncHost(getSetting(SYNC_KEYS.host));
  const hasSynced = !isBlank(getSetting(SYNC_KEYS.authToken)) || !isBlank(getSetting(SYNC_KEYS.lastInitAt));
  if (!current || !hasSynced) return { host: "", mandantId: "" };
  return { host: current, mandantId: getSetting(SYNC_KEYS.mandantId).trim() || DEFAULT_MANDANT_ID };
}

/** Names the shop whose goods are here; empty until its server has told which one it is. */
export function getSyncedShopKey(): string {
  if (isBlank(getSetting(SYNC_KEYS.boundHost))) return "";
  const { host, mandantId } = getBoundSyncShop();
  return [getSyncCompanyUuid(), host, mandantId].join("|");
}

export function setBoundSyncShop(host: string | null | undefined, mandantId?: string | null): void {
  const bound = normalizeSyncHost(host);
  writeSettings([
    [SYNC_KEYS.boundHost, bound],
    [SYNC_KEYS.boundMandantId, bound ? (mandantId ?? "").trim() : ""],
  ]);
}

/** A blank host or shop id on either side is no change: the server's first answer settles it. */
export function hasSyncShopChanged(
  { synchost, syncmandantid }: Given<Pick<SyncSettings, "synchost" | "syncmandantid">>,
  bound: BoundSyncShop = getBoundSyncShop(),
): boolean {
  const host = normalizeSyncHost(synchost);
  if (!bound.host || !host) return false;
  if (host !== bound.host) return true;
  const mandantId = (syncmandantid ?? "").trim();
  return mandantId !== "" && bound.mandantId !== "" && mandantId !== bound.mandantId;
}

export function isPendingShopWipe(): boolean {
  return getSetting(SYNC_KEYS.pendingShopWipe) === "1";
}

export function setPendingShopWipe(flag: boolean): void {
  setSetting(SYNC_KEYS.pendingShopWipe, flag ? "1" : "");
}

export function saveSyncSettings(fields: Given<SyncSettings>): void {
  saveSettings("sync", listSyncEntries(fields));
}

/**
 * What saving these fields writes. Keeps the data of two shops apart: a paired save that leads to another shop demands
 * a wipe before the next sync.
 */
export function listSyncEntries(fields: Given<SyncSettings>): SettingEntry[] {
  const bound = getBoundSyncShop();
  const stored = getSyncSettings();
  const host = (fields.synchost === undefined ? stored.synchost : fields.synchost) ?? "";
  const token = fields.syncauthtoken === undefined ? stored.syncauthtoken : fields.syncauthtoken;
  const isPaired = !isBlank(host) && !isBlank(token);

  const entries: SettingEntry[] = [];
  if (bound.host && isBlank(getSetting(SYNC_KEYS.boundHost)) && !isPendingShopWipe()) {
    // It was told from the connection, which this save may change. While a wipe is due, that one leads elsewhere already.
    entries.push([SYNC_KEYS.boundHost, bound.host], [SYNC_KEYS.boundMandantId, bound.mandantId || DEFAULT_MANDANT_ID]);
  }
  // A shop id of another server means nothing on this one.
  const isOtherServer = isPaired && bound.host !== "" && bound.host !== normalizeSyncHost(host);
  const mandantId = toTrimmedText(fields.syncmandantid) ?? (isOtherServer ? "" : undefined);
  entries.push(
    [SYNC_KEYS.host, fields.synchost],
    [SYNC_KEYS.port, fields.syncport],
    [SYNC_KEYS.cert, fields.synccert],
    [SYNC_KEYS.authToken, fields.syncauthtoken],
    [SYNC_KEYS.mandantId, mandantId],
  );
  if (isPaired) {
    entries.push(
      [SYNC_KEYS.companyUuidBlocked, ""],
      ...bindShop(bound, host, toTrimmedText(fields.syncmandantid), mandantId ?? stored.syncmandantid),
    );
  }
  return entries;
}

function bindShop(
  bound: BoundSyncShop,
  host: string,
  givenMandantId: string | undefined,
  mandantId: string,
): SettingEntry[] {
  if (hasSyncShopChanged({ synchost: host, syncmandantid: mandantId }, bound)) {
    return [[SYNC_KEYS.pendingShopWipe, "1"]];
  }
  // Until the wipe ran, an inferred binding names the new shop while the data is still the old one's.
  if (isPendingShopWipe() && isBlank(getSetting(SYNC_KEYS.boundHost))) return [];

  const entries: SettingEntry[] = [[SYNC_KEYS.pendingShopWipe, ""]];
  if (!bound.host) {
    entries.push([SYNC_KEYS.boundHost, normalizeSyncHost(host)], [SYNC_KEYS.boundMandantId, givenMandantId ?? ""]);
  } else if (!bound.mandantId && givenMandantId) {
    entries.push([SYNC_KEYS.boundMandantId, givenMandantId]);
  }
  return entries;
}
