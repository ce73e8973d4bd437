/*
 * Checks the German wording and the limits between units against a fixed now, so the clock has no
 * influence.
 */
import { expect, test } from "vitest";
import { t } from ".";
import { formatDuration, formatTimeAgo } from "./time-ago";

const NOW = Date.UTC(2026, 0, 10);

// 3599 seconds are rounded down to 59 minutes, and -5 lies ahead and is raised to 0.
test.each([
  [-5, "Gerade eben"],
  [59, "Gerade eben"],
  [60, "vor 1 Minute"],
  [3599, "vor 59 Minuten"],
  [3600, "vor 1 Stunde"],
  [86_400, "vor 1 Tag"],
  [40 * 86_400, "vor 40 Tagen"],
])("%i s ago", (seconds, text) => {
  expect(formatTimeAgo(t, new Date(NOW - seconds * 1000).toISOString(), NOW)).toBe(text);
});

test("what is no time, and durations", () => {
  // 0 counts as no time, not as 1970.
  expect([null, 0, "", "gestern"].map((time) => formatTimeAgo(t, time, NOW))).toEqual(["—", "—", "—", "—"]);
  expect([-1, 0, 125_000, 3_725_000].map(formatDuration)).toEqual(["—", "0s", "2m 5s", "1h 2m 5s"]);
});
