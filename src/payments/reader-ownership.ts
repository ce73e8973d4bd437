import { isRecord, type JsonRecord, toRecord, trimmedText } from "../platform/values";
import { getTseSettings } from "../storage/settings/tse";

/** Several tills may share one merchant account: each marks the readers that it pairs, and sees no others. */
export const READER_OWNERSHIP_METADATA_KEY = "kolvani.demo.cashRegisterId";
const MAX_LENGTH = 30;

let remembered = "";

const shorten = (id: unknown) => trimmedText(id).slice(0, MAX_LENGTH);

/** Where there is no local storage, or it is closed, the id lives as long as the process. */
function keepLocally(id: string): string {
  remembered = id;
  try {
    localStorage.setItem(READER_OWNERSHIP_METADATA_KEY, id);
  } catch {}
  return id;
}

function readLocally(): string {
  try {
    return shorten(localStorage.getItem(READER_OWNERSHIP_METADATA_KEY));
  } catch {
    return "";
  }
}

/** The given id or, for a till that has none yet, one that it makes once and keeps. */
export function getOrCreateDemoCashRegisterId(preferredId = ""): string {
  const known = shorten(preferredId) || readLocally() || remembered;
  return keepLocally(known || shorten(crypto.randomUUID().replaceAll("-", "")));
}

const getOwnId = () => getOrCreateDemoCashRegisterId(getTseSettings().cashRegisterId);

export function buildReaderOwnershipMetadata(metadata?: unknown): JsonRecord {
  return { ...toRecord(metadata), [READER_OWNERSHIP_METADATA_KEY]: getOwnId() };
}

export function filterReadersByOwnership<Reader extends { metadata?: unknown }>(
  readers: readonly Reader[] | unknown,
): Reader[] {
  if (!Array.isArray(readers)) return [];
  const ownId = getOwnId();
  return readers.filter(
    (reader) => isRecord(reader?.metadata) && trimmedText(reader.metadata[READER_OWNERSHIP_METADATA_KEY]) === ownId,
  );
}
