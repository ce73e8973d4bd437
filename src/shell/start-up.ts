import { setLocale } from "../i18n";
import { refreshTheme } from "../i18n/theme-controller";
import { requestUiRefresh } from "../i18n/ui-refresh";
import { onDatabaseInUse, startStoredServices } from "../storage/database-replaced";
import { openDatabaseResetDialog } from "../storage/database-reset-dialog";
import { verifyDatabaseOnStartup } from "../storage/layout-check";
import { defineServices } from "../storage/services";
import { getLanguage } from "../storage/settings/base-info";
import { SERVICES } from "./services";

/** Runs once the first screen is there. A damaged database brings up its dialog over a running till. */
export function startUp(): void {
  checkDatabase();
  startStoredServices();
  (globalThis as { __posMarkReady?: () => void }).__posMarkReady?.();
}

function checkDatabase(): void {
  try {
    const { reset, errors } = verifyDatabaseOnStartup();
    if (!reset) return;
    console.warn("[Database] layout verification found problems:", errors);
    openDatabaseResetDialog({ errors });
  } catch (error) {
    console.warn("[Database] layout verification failed", (error as Error | undefined)?.message ?? error);
  }
}

defineServices(SERVICES);

onDatabaseInUse(() => {
  setLocale(getLanguage());
  refreshTheme();
  requestUiRefresh();
});
