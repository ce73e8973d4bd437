import { isRecord, type JsonRecord, parseJson, toRecord, trimmedText } from "../base/values";
import { getPlatform } from "../platform/platform";
import { onDatabaseReplaced } from "../storage/database-replaced";
import { getSumUpReaderId } from "../storage/settings/sumup";
import { getTseSettings } from "../storage/settings/tse";
import { getSetting, SUMUP_KEYS, setSetting } from "../storage/settings-store";

/** Several tills may share one merchant account: each marks the readers that it pairs, and sees no others. */
export const READER_OWNERSHIP_METADATA_KEY = "kolvani.demo.cashRegisterId";
const MAX_LENGTH = 30;

let remembered = "";
onDatabaseReplaced(() => {
  remembered = "";
});

const shorten = (id: unknown) => trimmedText(id).slice(0, MAX_LENGTH);

/** Without room, it lives as long as the process. */
function tryToKeep(write: () => void): void {
  try {
    write();
  } catch {}
}

function readKeptId(): string {
  const { localStorage } = getPlatform();
  return shorten(localStorage ? localStorage.getItem(READER_OWNERSHIP_METADATA_KEY) : getSetting(SUMUP_KEYS.ownerId));
}

function keepId(id: string): void {
  const { localStorage } = getPlatform();
  tryToKeep(() =>
    localStorage ? localStorage.setItem(READER_OWNERSHIP_METADATA_KEY, id) : setSetting(SUMUP_KEYS.ownerId, id),
  );
}

/** The given id or, for a till that has none yet, one that it makes once and keeps. */
export function getOrCreateDemoCashRegisterId(preferredId = ""): string {
  const kept = readKeptId();
  remembered = shorten(preferredId) || kept || remembered || shorten(crypto.randomUUID().replaceAll("-", ""));
  if (remembered !== kept) keepId(remembered);
  return remembered;
}

const getOwnId = () => getOrCreateDemoCashRegisterId(getTseSettings().cashRegisterId);

export function buildReaderOwnershipMetadata(metadata?: unknown): JsonRecord {
  return { ...toRecord(metadata), [READER_OWNERSHIP_METADATA_KEY]: getOwnId() };
}

const ownerOf = ({ metadata }: { metadata?: unknown }) =>
  trimmedText(toRecord(metadata)[READER_OWNERSHIP_METADATA_KEY]);

/** Ids of the readers that were this very till's own: they stay so when its serial number is set or corrected. */
function readPairedHere(): unknown[] {
  const ids = parseJson(getSetting(SUMUP_KEYS.pairedReaders));
  return Array.isArray(ids) ? ids : [];
}

const keepPairedHere = (ids: readonly unknown[]) =>
  tryToKeep(() => setSetting(SUMUP_KEYS.pairedReaders, JSON.stringify(ids)));

export function rememberOwnReaders(ids: readonly string[]): void {
  const known = readPairedHere();
  const all = new Set([...known, ...ids]);
  if (all.size > known.length) keepPairedHere([...all]);
}

/**
 * A database from before this list names the reader in use alone. To be called at each start: one that is chosen later
 * may be another till's, brought by its settings.
 */
export function startListOfOwnReaders(): void {
  if (getSetting(SUMUP_KEYS.pairedReaders) === "") keepPairedHere([getSumUpReaderId().trim()].filter(Boolean));
}

export function filterReadersByOwnership<Reader extends { id?: unknown; metadata?: unknown }>(
  readers: readonly Reader[] | unknown,
): Reader[] {
  if (!Array.isArray(readers)) return [];
  const ownId = getOwnId();
  const pairedHere = readPairedHere();
  return readers.filter(
    (reader) => isRecord(reader) && (ownerOf(reader) === ownId || pairedHere.includes(trimmedText(reader.id))),
  );
}

export const bearsFormerId = (reader: { metadata?: unknown }): boolean => ownerOf(reader) !== getOwnId();
