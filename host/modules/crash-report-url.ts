/*
 * Sends errors of the host to a collector whose address is set at run time through configure.
 * reportHostError turns what was thrown into an Error, derives a signature from its name and
 * message, and posts a report unless that signature went out shortly before. Errors that come
 * before configure are dropped, not queued.
 */
import manifest from "../../package.json" with { type: "json" };
import type { CrashReportUrlModule } from "../../src/platform/crash-report-url";
import { https } from "./https";

const REPEAT_AFTER_MS = 300_000;

let reportUrl = "";
const reportedAtMs = new Map<string, number>();

export const crashReportUrl = {
  configure(url) {
    reportUrl = url;
  },
} satisfies CrashReportUrlModule;

/** The same form as the page's own reports, so that the collector needs to know only one. */
function buildReport(error: Error, signature: string, nowMs: number) {
  return {
    app: "kolvani",
    version: manifest.version,
    level: "error",
    isFatal: false,
    signature,
    name: error.name,
    message: error.message,
    stack: error.stack ?? "",
    componentStack: null,
    timestamp: new Date(nowMs).toISOString(),
    epochMs: nowMs,
    breadcrumbs: [],
    tag: null,
    context: { webhookConfigured: true, runtime: "node", device: { os: process.platform }, navigator: null },
    transport: "host",
  };
}

/** Never throws: it runs where errors end. The same error is sent once in five minutes. */
export async function reportHostError(thrown: unknown): Promise<void> {
  const error = thrown instanceof Error ? thrown : new Error(String(thrown));
  // Errors that differ only after the 200th character count as the same one.
  const signature = `${error.name}:${error.message}`.slice(0, 200);
  const nowMs = Date.now();
  // A signature noted at 1,000,000 is held back up to 1,299,999 and goes out again from 1,300,000.
  if (!reportUrl || nowMs - (reportedAtMs.get(signature) ?? 0) < REPEAT_AFTER_MS) return;
  // Noted before the request, so that the same error thrown while it is under way isn't sent too.
  // A failed attempt also counts.
  reportedAtMs.set(signature, nowMs);
  try {
    await https.request({
      url: reportUrl,
      method: "POST",
      headers: { Accept: "application/json", "Content-Type": "application/json", system: "KOLVANI" },
      body: JSON.stringify(buildReport(error, signature, nowMs)),
    });
  } catch (failure) {
    console.error("Fehlerbericht nicht gesendet:", (failure as Error).message);
  }
}
