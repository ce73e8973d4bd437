/*
 * On import, registers the services and what has to follow when a database comes into use; startUp
 * then starts the services and gives the ready mark.
 */
import { setLocale } from "../i18n";
import { requestUiRefresh } from "../i18n/ui-refresh";
import { onDatabaseInUse, startStoredServices } from "../storage/database-replaced";
import { defineServices } from "../storage/services";
import { getLanguage } from "../storage/settings/base-info";
import { refreshTheme } from "../theme/theme-controller";
import { SERVICES } from "./services";

/** Runs once the first screen is there. */
export function startUp(): void {
  startStoredServices();
  (globalThis as { __posMarkReady?: () => void }).__posMarkReady?.();
}

defineServices(SERVICES);

// The redraw is requested last, so that it finds the language and theme already renewed.
onDatabaseInUse(() => {
  setLocale(getLanguage());
  refreshTheme();
  requestUiRefresh();
});
