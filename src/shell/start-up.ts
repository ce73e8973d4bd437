import { startS3BackupService } from "../backup/service";
import { startCustomerDisplayService } from "../customer-display/service";
import { setLocale } from "../i18n";
import { refreshTheme } from "../i18n/theme-controller";
import { requestUiRefresh } from "../i18n/ui-refresh";
import { startSumUpService } from "../payments/service";
import { startPrinterService } from "../printing/service";
import { startShowroomDrawerService } from "../sales/showroom-drawer";
import { onDatabaseReset } from "../storage/database-reset";
import { openDatabaseResetDialog } from "../storage/database-reset-dialog";
import { verifyDatabaseOnStartup } from "../storage/layout-check";
import { getLanguage } from "../storage/settings/base-info";
import { isCustomerDisplayMode } from "../storage/settings/customer-display";
import { startSyncService } from "../sync/service";
import { startTseService } from "../tse/service";

interface Service {
  name: string;
  start: () => unknown;
  runsOnCustomerDisplay?: boolean;
}

const SERVICES: readonly Service[] = [
  { name: "sync", start: startSyncService, runsOnCustomerDisplay: true },
  { name: "customer display", start: startCustomerDisplayService, runsOnCustomerDisplay: true },
  { name: "card payments", start: startSumUpService },
  { name: "TSE", start: startTseService },
  { name: "printing", start: startPrinterService },
  { name: "backup", start: startS3BackupService },
  { name: "showroom drawer", start: startShowroomDrawerService },
];

/** Runs once the first screen is there. A damaged database brings up its dialog over a running till. */
export function startUp(): void {
  checkDatabase();
  const isDisplay = isCustomerDisplayMode();
  for (const service of SERVICES) if (service.runsOnCustomerDisplay || !isDisplay) startService(service);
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

/** One engine that can't start must not cost the shop the others. */
async function startService({ name, start }: Service): Promise<void> {
  try {
    await start();
  } catch (error) {
    console.error(`Starting ${name} failed:`, error);
  }
}

onDatabaseReset("ui", {
  after: () => {
    setLocale(getLanguage());
    refreshTheme();
    requestUiRefresh();
  },
});
