import { APP_VERSION } from "../platform/build-info";
import { getDeployment } from "../platform/deployment";
import { nativeModule } from "../platform/platform";
import { isDatabaseLockedError } from "../storage/database-locked-error";
import { httpsPostJson } from "../sync/https";

/** The collector's format; the host's own reports follow it too. */
export interface CrashReportPayload {
  app: "kolvani";
  version: string;
  level: "fatal" | "error";
  isFatal: boolean;
  signature: string;
  name: string;
  message: string;
  stack: string;
  componentStack: string | null;
  timestamp: string;
  epochMs: number;
  breadcrumbs: [];
  tag: null;
  context: CrashContext;
  transport: "native";
}

export interface CrashContext {
  webhookConfigured: boolean;
  runtime: "chromium" | "other";
  screen: { width: number; height: number };
  device: { os: "web" };
  navigator: { userAgent: string; platform: string; language: string; online: boolean };
}

const REPEAT_AFTER_MS = 300_000;
const RETRY_DELAYS_MS = [1000, 5000];

const reportedAtMs = new Map<string, number>();
let isSending = false;

/** To run before anything else: an error is only reported once the hooks are in place. */
export function installCrashReporter(): void {
  Object.assign(window, { __crashReporterInstalled: true });
  window.addEventListener("error", ({ error, message }) => {
    // The browser's note that a resize came late, not a failure.
    if (message.startsWith("ResizeObserver loop")) return;
    reportCrash(error instanceof Error ? error : new Error(message || "window.onerror"));
  });
  window.addEventListener("unhandledrejection", ({ reason }) => {
    reportCrash(reason instanceof Error ? reason : new Error(String(reason ?? "") || "unhandledrejection"));
  });
}

/** The host sends its own uncaught errors to the same place. */
export function configureNativeCrashUrl(): void {
  // Wrapped, because a native call may fail at once or later, and neither may stop the start.
  (async () => nativeModule("CrashReportUrl")?.configure(getDeployment().crashReportUrl.trim()))().catch(() => {});
}

/** Never throws: it runs where errors end. */
export function reportCrash(error: Error, isFatal = false): void {
  if (isDatabaseLockedError(error)) return;
  try {
    const payload = buildPayload(error, isFatal);
    if (canSend(payload.signature)) void sendPayload(payload);
  } catch {
    // An error about an error helps nobody.
  }
}

function canSend(signature: string): boolean {
  const nowMs = Date.now();
  if (nowMs - (reportedAtMs.get(signature) ?? Number.NEGATIVE_INFINITY) < REPEAT_AFTER_MS) return false;
  reportedAtMs.set(signature, nowMs);
  return true;
}

/** What comes while another report is under way is dropped: one failure often drags others behind it. */
async function sendPayload(payload: CrashReportPayload): Promise<void> {
  if (isSending) return;
  isSending = true;
  for (const delayMs of [...RETRY_DELAYS_MS, undefined]) {
    try {
      await send(payload);
      break;
    } catch {
      if (delayMs !== undefined) await new Promise((resolve) => setTimeout(resolve, delayMs));
    }
  }
  isSending = false;
}

async function send(payload: CrashReportPayload): Promise<void> {
  const url = getDeployment().crashReportUrl.trim();
  if (!url) return;
  const { ok, status } = await httpsPostJson(url, payload);
  if (!ok) throw new Error(`crash report HTTP ${status}`);
}

function buildPayload(error: Error & { componentStack?: unknown }, isFatal: boolean): CrashReportPayload {
  const now = new Date();
  const name = error.name || "Error";
  const message = String(error.message ?? "");
  const stackLines = (error.stack ?? "").split("\n").map((line) => line.trim());
  const firstStackLine = stackLines.find(Boolean) ?? "";
  return {
    app: "kolvani",
    version: APP_VERSION,
    level: isFatal ? "fatal" : "error",
    isFatal,
    signature: `${name}:${message.split("\n", 1)[0]!.slice(0, 200)}:${firstStackLine.slice(0, 160)}`,
    name,
    message,
    stack: stackLines.slice(0, 40).filter(Boolean).join("\n"),
    componentStack: typeof error.componentStack === "string" ? error.componentStack : null,
    timestamp: now.toISOString(),
    epochMs: now.getTime(),
    breadcrumbs: [],
    tag: null,
    context: buildCrashContext(),
    transport: "native",
  };
}

function buildCrashContext(): CrashContext {
  const { userAgent, platform, language, onLine } = navigator;
  return {
    webhookConfigured: getDeployment().crashReportUrl.trim() !== "",
    runtime: "chrome" in window ? "chromium" : "other",
    screen: { width: screen.width, height: screen.height },
    device: { os: "web" },
    navigator: { userAgent: userAgent.slice(0, 500), platform, language, online: onLine },
  };
}
