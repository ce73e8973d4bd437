/**
 * Builds the object keys of backups from a kind of record and a time. `buildBackupObjectKey`
 * passes its time through `toBackupTimestamp`, which keeps a text already in this form and has
 * anything else formatted.
 */
const TIMESTAMP = /^\d{8}T\d{9}Z$/;

let lastGivenMs = 0;

function readTimeMs(value: unknown): number {
  const time = value instanceof Date ? value.getTime() : typeof value === "string" ? Date.parse(value) : value;
  return typeof time === "number" && Number.isFinite(time) ? time : Date.now();
}

/** UTC without separators. Without a value every call gives a later time than the one before, so that no two keys collide. */
export function formatBackupTimestamp(value?: Date | number | string | null): string {
  let timeMs: number;
  if (value === undefined || value === null) {
    // Two calls within millisecond 1000 give 1000 and 1001; a clock set back also goes on from the
    // last time given.
    timeMs = Math.max(Date.now(), lastGivenMs + 1);
    lastGivenMs = timeMs;
  } else {
    timeMs = readTimeMs(value);
  }
  return new Date(timeMs).toISOString().replace(/[-:.]/g, "");
}

export function toBackupTimestamp(value?: string | null): string {
  return value && TIMESTAMP.test(value) ? value : formatBackupTimestamp(value);
}

export function buildBackupObjectKey(
  type: string | null | undefined,
  timestamp?: string | null,
  { suffix = "", ext = "txt" }: { suffix?: string; ext?: string } = {},
): string {
  // " Z Report!" becomes "z_report_": each run of other characters turns into one underscore.
  const word = (type ?? "transaction")
    .trim()
    .toLowerCase()
    .replace(/[^a-z0-9_-]+/g, "_");
  const time = toBackupTimestamp(timestamp);
  const extension = ext.replace(/^\.+/, "") || "txt";
  return `${time.slice(0, 4)}-${time.slice(4, 6)}/${word || "transaction"}_${time}${suffix}.${extension}`;
}
