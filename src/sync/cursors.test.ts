/*
 * Checks maxCursor with cursors that a number would round, texts of unequal length, leading zeros
 * and values that are no cursor; of the equal "0012" and "12" the first stays.
 */
import { expect, test } from "vitest";
import { maxCursor } from "./cursors";

test.each([
  ["0", ["7", "0012", "12"], "0012"],
  ["", [undefined, null, 5], "5"],
  ["90071992547409931", ["90071992547409930", "90071992547409933", "90071992547409932"], "90071992547409933"],
  ["9999999999999999999", ["10000000000000000000"], "10000000000000000000"],
  ["100", ["0099"], "100"],
  ["5", ["gestern", "-70", "6"], "6"],
])("after %s the rows %j lead to %s", (current, cursors, next) => {
  expect(
    maxCursor(
      current,
      cursors.map((lastChanged) => ({ lastChanged })),
    ),
  ).toBe(next);
});
