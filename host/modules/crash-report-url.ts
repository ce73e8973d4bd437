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

/** Never throws: it runs where errors end. The same error is sent once in five minutes. */
export async function reportHostError(thrown: unknown): Promise<void> {
  const error = thrown instanceof Error ? thrown : new Error(String(thrown));
  const signature = `${error.name}:${error.message}`.slice(0, 200);
  const now = Date.now();
  if (!reportUrl || now - (reportedAtMs.get(signature) ?? 0) < REPEAT_AFTER_MS) return;
  reportedAtMs.set(signature, now);
  const report = {
    app: "kolvani-host",
    level: "error",
    signature,
    name: error.name,
    message: error.message,
    stack: error.stack ?? "",
    timestamp: new Date(now).toISOString(),
    context: { runtime: `node ${process.version}`, device: { os: process.platform } },
  };
  try {
    await https.request({
      url: reportUrl,
      method: "POST",
      headers: { Accept: "application/json", "Content-Type": "application/json", system: "KOLVANI" },
      body: JSON.stringify(report),
    });
  } catch (failure) {
    console.error("Fehlerbericht nicht gesendet:", (failure as Error).message);
  }
}
