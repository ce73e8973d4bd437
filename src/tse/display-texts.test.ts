/*
 * Checks the display texts with tables of inputs and expected results, above all for values that
 * are missing, unreadable or at the edge of a unit.
 */
import { expect, test } from "vitest";
import { formatBytes, formatOpenTransaction, formatTime, formatTseLogTime } from "./display-texts";

test("an open transaction is one line of what is known about it", () => {
  expect(
    formatOpenTransaction({
      transactionNumber: 42,
      external_transaction_id: " R-00012 ",
      state: "ACTIVE",
      processType: "Kassenbeleg-V1",
      clientId: "KASSE1",
      startTime: "2024-05-01T10:00:00Z",
    }),
  ).toBe("#42 · R-00012 · ACTIVE · Kassenbeleg-V1 · KASSE1 · 2024-05-01T10:00:00Z");
  expect(formatOpenTransaction({})).toBe("#?");
});

// The first two rows have no offset the formatter recognizes, so their clock time stays. The third
// turns a local time into UTC and expects it back, which works in whatever time zone the test
// runs.
test.each([
  ["2024-05-01T10:00:00.5", "de", "01.05.2024, 10:00"],
  ["2024-05-01T10:00:00+0100", "custom", "01/05/2024, 10:00"],
  [new Date(2024, 4, 1, 0, 5).toISOString(), "en", "01/05/2024, 00:05"],
  [" n/a", "de", " n/a"],
  ["", "de", ""],
])("log time %j in %s", (logTime, locale, text) => {
  expect(formatTseLogTime(logTime, locale)).toBe(text);
});

test("a poll that never was has no time", () => {
  expect(formatTime((key) => key, null)).toBe("common.never");
});

// 1023 is the last size shown in bytes, and 1536 / 1024 gives 1.5.
test.each([
  [null, "—"],
  [-1, "—"],
  [0, "0 B"],
  [1023, "1023 B"],
  [1536, "1.5 KB"],
  [1048576, "1.00 MB"],
])("%j bytes read %s", (size, text) => {
  expect(formatBytes(size)).toBe(text);
});
