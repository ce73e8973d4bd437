import {
  getSetting,
  type SettingEntry,
  SYNC_KEYS,
  setSetting,
  writeSettings,
  writeWithSettings,
} from "../settings-store";

/** What the sync engine remembers between runs. None of it is announced as a save. */

const CURSOR_KEYS = [
  SYNC_KEYS.lastChangedProduct,
  SYNC_KEYS.lastChangedCategory,
  SYNC_KEYS.lastChangedCustomer,
  SYNC_KEYS.lastChangedDeletedEntity,
] as const;

/** Where the goods' cursors stood when the till last knew of every deletion. */
const CURSORS_AT_DELETIONS = [
  [SYNC_KEYS.lastChangedProduct, SYNC_KEYS.productAtDeletions],
  [SYNC_KEYS.lastChangedCategory, SYNC_KEYS.categoryAtDeletions],
] as const;

export type SyncCursorKey = (typeof CURSOR_KEYS)[number];
/** Unsigned decimal texts of any length, never numbers; "0" asks for everything. */
export type SyncCursors = Record<SyncCursorKey, string>;

/** Ask for everything. */
export const NO_CURSORS = Object.fromEntries(CURSOR_KEYS.map((key) => [key, "0"])) as SyncCursors;

export interface LastInitCounts {
  product_count: string;
  category_count: string;
  customer_count: string;
  deletedEntity_count: string;
  version: string;
  companyName: string;
  at: number | null;
}

type Count = number | string | null;

/** The part of the server's init answer that is kept. */
export interface InitRecord {
  product_count?: Count;
  category_count?: Count;
  customer_count?: Count;
  deletedEntity_count?: Count;
  version?: Count;
  companyName?: string | null;
  mandantId?: Count;
}

export function getSyncCompanyUuid(): string {
  return normalizeUuid(getSetting(SYNC_KEYS.companyUuid));
}

export function setSyncCompanyUuid(uuid: string | null | undefined): void {
  setSetting(SYNC_KEYS.companyUuid, normalizeUuid(uuid));
}

export function hasCompanyUuidMismatch(uuid: string | null | undefined): boolean {
  const stored = getSyncCompanyUuid();
  const given = normalizeUuid(uuid);
  return stored !== "" && given !== "" && stored !== given;
}

export function isCompanyUuidBlocked(): boolean {
  return getSetting(SYNC_KEYS.companyUuidBlocked) === "1";
}

export function setCompanyUuidBlocked(flag: boolean): void {
  setSetting(SYNC_KEYS.companyUuidBlocked, flag ? "1" : "");
}

export function getSyncCursors(): SyncCursors {
  return Object.fromEntries(CURSOR_KEYS.map((key) => [key, getSetting(key) || "0"])) as SyncCursors;
}

export function resetSyncCursors(keys: readonly SyncCursorKey[] = CURSOR_KEYS): void {
  const marks = CURSORS_AT_DELETIONS.filter(([key]) => keys.includes(key)).map(([, mark]) => mark);
  writeSettings([...keys, ...marks].map((key) => [key, "0"]));
}

/** To be called when all deletions up to now are stored. */
export async function markDeletionsComplete(): Promise<void> {
  const cursors = getSyncCursors();
  const marks = CURSORS_AT_DELETIONS.map(([key, mark]) => [mark, cursors[key]] as const);
  if (marks.some(([mark, cursor]) => getSetting(mark) !== cursor)) await writeWithSettings([], marks);
}

/** Take the goods' cursors back: whatever was deleted since may have been put back, and fetched before its deletion. */
export function listCursorsAtDeletions(): SettingEntry[] {
  return CURSORS_AT_DELETIONS.map(([key, mark]) => [key, getSetting(mark) || "0"]);
}

export function getLastInitCounts(): LastInitCounts {
  return {
    product_count: getSetting(SYNC_KEYS.lastInitProductCount) || "0",
    category_count: getSetting(SYNC_KEYS.lastInitCategoryCount) || "0",
    customer_count: getSetting(SYNC_KEYS.lastInitCustomerCount) || "0",
    deletedEntity_count: getSetting(SYNC_KEYS.lastInitDeletedEntityCount) || "0",
    version: getSetting(SYNC_KEYS.lastInitVersion),
    companyName: getSetting(SYNC_KEYS.lastInitCompanyName),
    at: Number(getSetting(SYNC_KEYS.lastInitAt)) || null,
  };
}

/** Takes the whole answer or only its counts; version, name and shop stay when they are not in it. */
export function setLastInitCounts(init: InitRecord): void {
  const mandantId = String(init.mandantId ?? "").trim();
  writeSettings([
    ...countEntries(init),
    ...companyEntries(init),
    [SYNC_KEYS.mandantId, mandantId || undefined],
    [SYNC_KEYS.lastInitAt, String(Date.now())],
  ]);
}

/** For a server whose goods the till must not take. */
export function setLastInitCompany(init: Pick<InitRecord, "companyName" | "version">): void {
  writeSettings(companyEntries(init));
}

export function clearLastInitCounts(): void {
  writeSettings([
    ...countEntries({}),
    [SYNC_KEYS.lastInitVersion, ""],
    [SYNC_KEYS.lastInitCompanyName, ""],
    [SYNC_KEYS.lastInitAt, ""],
  ]);
}

function companyEntries({ version, companyName }: InitRecord): SettingEntry[] {
  return [
    [SYNC_KEYS.lastInitVersion, toGivenText(version)],
    [SYNC_KEYS.lastInitCompanyName, toGivenText(companyName)],
  ];
}

function countEntries(init: InitRecord): SettingEntry[] {
  return [
    [SYNC_KEYS.lastInitProductCount, String(init.product_count ?? "0")],
    [SYNC_KEYS.lastInitCategoryCount, String(init.category_count ?? "0")],
    [SYNC_KEYS.lastInitCustomerCount, String(init.customer_count ?? "0")],
    [SYNC_KEYS.lastInitDeletedEntityCount, String(init.deletedEntity_count ?? "0")],
  ];
}

function toGivenText(value: Count | undefined): string | undefined {
  return value === undefined ? undefined : String(value ?? "").trim();
}

function normalizeUuid(uuid: string | null | undefined): string {
  return (uuid ?? "").trim().toLowerCase();
}
