/*
 * Turns values from the TSE and its settings into short texts for display. The functions are
 * independent of one another and keep no state. Missing or unreadable input yields a placeholder,
 * an empty text or the original text, so that a screen can show what it has.
 */
import { toNumberOrNull, toText } from "../base/values";
import { formatDateTime } from "../i18n";
import type { OpenTseTransaction } from "./types";

type Translate = (key: string) => string;

export function formatOpenTransaction(transaction: OpenTseTransaction): string {
  const { transactionNumber, externalTransactionId, external_transaction_id, state } = transaction;
  // ?? keeps a transaction number of 0 as "#0", while || below lets an empty external id give way
  // to the other spelling.
  const parts = [
    `#${transactionNumber ?? "?"}`,
    toText(externalTransactionId || external_transaction_id).trim(),
    toText(state).trim(),
    transaction.processType,
    transaction.clientId,
    transaction.startTime,
  ];
  return parts.filter(Boolean).join(" · ");
}

/**
 * A time of 0 counts as never, just like null.
 */
export function formatTime(t: Translate, time: number | null | undefined): string {
  return time ? new Date(time).toLocaleString() : t("common.never");
}

/** Day and minute in the device's time zone; what can't be read is shown as the TSE sent it. */
export function formatTseLogTime(logTime: string | null | undefined, locale: string): string {
  const text = (logTime ?? "").trim();
  if (!text) return "";
  // Only Z or an offset with a colon counts as a zone, so "+0100" doesn't.
  const hasZone = /(Z|[+-]\d{2}:\d{2})$/i.test(text);
  // Keeps the part up to the seconds and drops fractions or an unrecognized offset:
  // "2024-05-01T10:00:00+0100" becomes "2024-05-01T10:00:00".
  const localTime = /^\d{4}-\d{2}-\d{2}T\d{2}:\d{2}:\d{2}/.exec(text)?.[0];
  // JavaScript reads a date and time without an offset as local time, so that example shows 10:00
  // on any device.
  const time = new Date(hasZone ? text : (localTime ?? text));
  if (Number.isNaN(time.getTime())) return logTime ?? "";
  return formatDateTime(time, locale);
}

const KIBIBYTE = 1024;
const MEBIBYTE = KIBIBYTE * KIBIBYTE;

export function formatBytes(size: unknown): string {
  const bytes = toNumberOrNull(size);
  if (bytes === null || bytes < 0) return "—";
  // Whole bytes below 1024, then one decimal for KB and two for MB: 1536 gives "1.5 KB".
  if (bytes < KIBIBYTE) return `${bytes} B`;
  return bytes < MEBIBYTE ? `${(bytes / KIBIBYTE).toFixed(1)} KB` : `${(bytes / MEBIBYTE).toFixed(2)} MB`;
}

const MAX_BULLETS = 12;

/** Tells no more of a credential than its length, and that only up to a limit. */
export function maskSecret(secret: string): string {
  // Three characters give three bullets, twenty give twelve, and a blank secret gives a dash.
  return "•".repeat(Math.min(secret.trim().length, MAX_BULLETS)) || "—";
}
