import { isRecord, type JsonRecord, toRecord, trimmedText } from "../platform/values";
import { getTseSettings } from "../storage/settings/tse";

/** Several tills may share one merchant account: each marks the readers that it pairs, and sees no others. */
export const READER_OWNERSHIP_METADATA_KEY = "kolvani.demo.cashRegisterId";
/** The id that the till made for itself before it had a TSE. */
const FIRST_ID_KEY = `${READER_OWNERSHIP_METADATA_KEY}.first`;
const MAX_LENGTH = 30;

let remembered = "";

const shorten = (id: unknown) => trimmedText(id).slice(0, MAX_LENGTH);

/** Where there is no local storage, or it is closed, the id lives as long as the process. */
function keepLocally(id: string, key = READER_OWNERSHIP_METADATA_KEY): string {
  remembered = id;
  try {
    localStorage.setItem(key, id);
  } catch {}
  return id;
}

function readLocally(key = READER_OWNERSHIP_METADATA_KEY): string {
  try {
    return shorten(localStorage.getItem(key));
  } catch {
    return "";
  }
}

/** The given id or, for a till that has none yet, one that it makes once and keeps. */
export function getOrCreateDemoCashRegisterId(preferredId = ""): string {
  const known = shorten(preferredId) || readLocally() || remembered;
  return keepLocally(known || keepLocally(shorten(crypto.randomUUID().replaceAll("-", "")), FIRST_ID_KEY));
}

const getOwnId = () => getOrCreateDemoCashRegisterId(getTseSettings().cashRegisterId);

export function buildReaderOwnershipMetadata(metadata?: unknown): JsonRecord {
  return { ...toRecord(metadata), [READER_OWNERSHIP_METADATA_KEY]: getOwnId() };
}

const ownerOf = ({ metadata }: { metadata?: unknown }) =>
  trimmedText(toRecord(metadata)[READER_OWNERSHIP_METADATA_KEY]);

export function filterReadersByOwnership<Reader extends { metadata?: unknown }>(
  readers: readonly Reader[] | unknown,
): Reader[] {
  if (!Array.isArray(readers)) return [];
  // Whoever sets up the card reader before the TSE would lose it with the TSE's id.
  const ownIds = [getOwnId(), readLocally(FIRST_ID_KEY)].filter(Boolean);
  return readers.filter((reader) => isRecord(reader) && ownIds.includes(ownerOf(reader)));
}

export const bearsFirstId = (reader: { metadata?: unknown }): boolean => ownerOf(reader) !== getOwnId();
