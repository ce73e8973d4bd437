import { isHostKeyRefused } from "./platform/host-key";
import { installPlatform, type Platform } from "./platform/platform";
import { configureNativeCrashUrl, installCrashReporter, reportCrash } from "./shell/crash-reporter";
import { showAddressNotice, showFailureNotice, showLockedNotice, showLostNotice } from "./start-notice";
import { isDatabaseLockedError } from "./storage/database-locked-error";

/** The build's mode is a constant, so each build contains only its own platform. */
async function createPlatform(): Promise<Platform | undefined> {
  if (import.meta.env.MODE === "device") {
    const { createDevicePlatform } = await import("./platform/device/platform");
    return createDevicePlatform(showLostNotice);
  }
  const { createBrowserPlatform } = await import("./platform/browser/platform");
  return createBrowserPlatform();
}

async function start(): Promise<void> {
  if (!crossOriginIsolated) {
    throw new Error(
      "The web server must send Cross-Origin-Opener-Policy and Cross-Origin-Embedder-Policy (README.md).",
    );
  }
  const platform = await createPlatform();
  if (!platform) {
    showLockedNotice();
    return;
  }
  installPlatform(platform);
  configureNativeCrashUrl();
  // Stores read the database while they load, so the app comes after the platform.
  const { mountApp } = await import("./shell/app");
  mountApp(document.getElementById("root")!, endWithNotice);
}

/** Nothing runs on after it, and an empty page would tell the shop nothing. */
function endWithNotice(error: unknown, hasStarted = false): void {
  console.error(error);
  if (isDatabaseLockedError(error)) {
    showLockedNotice();
    return;
  }
  if (isHostKeyRefused(error)) {
    showAddressNotice();
    return;
  }
  reportCrash(error instanceof Error ? error : new Error(String(error)), true);
  showFailureNotice(error, hasStarted);
}

installCrashReporter();
start().catch((error) => endWithNotice(error));
