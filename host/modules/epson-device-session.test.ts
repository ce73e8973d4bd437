/*
 * Feeds the session an endless stream of useless messages and expects it to give up by itself.
 */
import { expect, test } from "vitest";
import { openEndlessPort } from "../../peers/endless-sender";
import { openDeviceSession } from "./epson-device-session";
import { TseSessions } from "./epson-tse-sessions";

test.each([
  ["messages that mean nothing", "<a/>\0"],
  ["errors", "<error><code>X</code></error>\0"],
  ["elements that it never closes", `<connect>${"<client_id>".repeat(100_000)}\0`],
  ["characters that there are not", "<connect><client_id>&#x7fffffff;</client_id></connect>\0"],
])("a printer's TSE that sends %s without end is given up before its time is over", async (_what, text) => {
  const printer = await openEndlessPort(text);
  // The deadline is an hour away, so a rejection within the test's time must come from the limits
  // on messages, not from the clock.
  const opening = openDeviceSession("127.0.0.1", printer.port, Date.now() + 3_600_000, new TseSessions());
  await expect(opening).rejects.toThrow();
  await printer.close();
});
