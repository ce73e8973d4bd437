/*
 * Runs the reporter against a test collector and reads back the bodies that arrived, to see which
 * errors are held back and what signatures the others get.
 */
import { expect, test } from "vitest";
import { startCrashCollector } from "../../peers/crash-collector";
import { crashReportUrl, reportHostError } from "./crash-report-url";

test("the host's errors reach the collector in its form, each once", async () => {
  const collector = await startCrashCollector();
  // No address is configured yet, so this error is dropped and must be missing from the list
  // below.
  await reportHostError(new Error("too early"));
  crashReportUrl.configure(collector.reportUrl);
  // The second printer error has the signature of the first and is held back; the plain text is
  // wrapped in an Error.
  for (const thrown of [new TypeError("printer gone"), new TypeError("printer gone"), "a text"]) {
    await reportHostError(thrown);
  }
  const reports = collector.requests.map(({ body }) => JSON.parse(body.toString()));
  expect(reports.map(({ signature }) => signature)).toEqual(["TypeError:printer gone", "Error:a text"]);

  const resend = (body: string) =>
    fetch(collector.reportUrl, {
      method: "POST",
      headers: { Accept: "application/json", "Content-Type": "application/json", system: "KOLVANI" },
      body,
    });
  expect((await resend(JSON.stringify(reports[0]))).status).toBe(202);
  expect((await resend(JSON.stringify({ ...reports[0], level: "warning" }))).status).toBe(400);
  await collector.close();
});
