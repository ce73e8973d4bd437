/*
 * Writes a moment as a clock time and as a long date, in German for every locale but "en".
 */
import type { Locale } from "../../i18n";

export function formatClockTime(time: Date, locale: Locale): string {
  // British English here, though dates use American English; hours run to 23.
  return time.toLocaleTimeString(locale === "en" ? "en-GB" : "de-DE", {
    hour: "2-digit",
    minute: "2-digit",
    second: "2-digit",
    hour12: false,
  });
}

export function formatClockDate(time: Date, locale: Locale): string {
  return time.toLocaleDateString(locale === "en" ? "en-US" : "de-DE", {
    weekday: "long",
    day: "numeric",
    month: "long",
    year: "numeric",
  });
}
