import { isRecord, type JsonRecord, toRecord, trimmedText } from "../base/values";
import { getTseSettings } from "../storage/settings/tse";

/** Several tills may share one merchant account: each marks the readers that it pairs, and sees no others. */
export const READER_OWNERSHIP_METADATA_KEY = "kolvani.demo.cashRegisterId";
/** Ids of the readers that were this very till's own: they stay so when its serial number is set or corrected. */
const PAIRED_HERE_KEY = "kolvani.pairedReaders";
const MAX_LENGTH = 30;

let remembered = "";

const shorten = (id: unknown) => trimmedText(id).slice(0, MAX_LENGTH);

/** Where there is no local storage, or it is closed, the id lives as long as the process. */
function keepLocally(key: string, text: string): void {
  try {
    localStorage.setItem(key, text);
  } catch {}
}

function readLocally(key: string): string {
  try {
    return trimmedText(localStorage.getItem(key));
  } catch {
    return "";
  }
}

/** The given id or, for a till that has none yet, one that it makes once and keeps. */
export function getOrCreateDemoCashRegisterId(preferredId = ""): string {
  const known = shorten(preferredId) || shorten(readLocally(READER_OWNERSHIP_METADATA_KEY)) || remembered;
  remembered = known || shorten(crypto.randomUUID().replaceAll("-", ""));
  keepLocally(READER_OWNERSHIP_METADATA_KEY, remembered);
  return remembered;
}

const getOwnId = () => getOrCreateDemoCashRegisterId(getTseSettings().cashRegisterId);

export function buildReaderOwnershipMetadata(metadata?: unknown): JsonRecord {
  return { ...toRecord(metadata), [READER_OWNERSHIP_METADATA_KEY]: getOwnId() };
}

const ownerOf = ({ metadata }: { metadata?: unknown }) =>
  trimmedText(toRecord(metadata)[READER_OWNERSHIP_METADATA_KEY]);

const readPairedHere = () => readLocally(PAIRED_HERE_KEY).split(" ").filter(Boolean);

export function rememberOwnReaders(ids: readonly string[]): void {
  const known = readPairedHere();
  const all = new Set([...known, ...ids]);
  if (all.size > known.length) keepLocally(PAIRED_HERE_KEY, [...all].join(" "));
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
