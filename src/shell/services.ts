import { startS3BackupService, stopS3BackupService } from "../backup/service";
import { startCustomerDisplayService, stopCustomerDisplayService } from "../customer-display/service";
import { dayClosing } from "../history/day-closing";
import { startSumUpService, stopSumUpService } from "../payments/service";
import { startPrinterService, stopPrinterService } from "../printing/service";
import { startShowroomDrawerService } from "../sales/showroom-drawer";
import { makeReserveSoon } from "../storage/reserve";
import type { Service } from "../storage/services";
import { startSyncService, stopSyncService } from "../sync/service";
import { startTseService, stopTseService } from "../tse/service";

/**
 * All that works by itself. Start-up, reset and import of the database, and the customer display's mode go by this
 * table alone: a service that is missing here would write into a database that has been exchanged.
 */
export const SERVICES: readonly Service[] = [
  { name: "sync", start: startSyncService, stop: stopSyncService, runsOnCustomerDisplay: true },
  {
    name: "customer display",
    start: startCustomerDisplayService,
    stop: stopCustomerDisplayService,
    runsOnCustomerDisplay: true,
  },
  { name: "card payments", start: startSumUpService, stop: stopSumUpService, runsOnCustomerDisplay: false },
  { name: "TSE", start: startTseService, stop: stopTseService, runsOnCustomerDisplay: false },
  { name: "printing", start: startPrinterService, stop: stopPrinterService, runsOnCustomerDisplay: false },
  { name: "backup", start: startS3BackupService, stop: stopS3BackupService, runsOnCustomerDisplay: false },
  {
    name: "unsent closings",
    start: () => dayClosing.startResending(),
    stop: () => dayClosing.stopResending(),
    runsOnCustomerDisplay: false,
  },
  { name: "reserve", start: makeReserveSoon, stop: () => {}, runsOnCustomerDisplay: false },
  { name: "showroom drawer", start: startShowroomDrawerService, stop: () => {}, runsOnCustomerDisplay: false },
];
