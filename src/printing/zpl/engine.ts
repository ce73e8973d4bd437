/*
 * Keeps the status of each configured label printer in the app store and passes raw print data on
 * to the printers. `start` matches the stored statuses with the settings, polls once and then goes
 * on at a fixed interval; `refresh` does the same once, without touching the timer. Each poll
 * sends a query, and its answer or failure is merged into the status, after which listeners are
 * told. The settings are read anew for each pass and the store holds the statuses, so the engine
 * keeps little more than its timer and the set of running polls.
 */
import { createListenerSet } from "../../base/listeners";
import { SingleRun } from "../../base/single-run";
import { errorMessage, trimmedText } from "../../base/values";
import type { ZplTransactResult } from "../../platform/zpl-printer";
import { dispatchZplPrintersStatus, store, type ZplPrinterStatus } from "../../storage/app-store";
import { isCustomerDisplayMode } from "../../storage/settings/customer-display";
import { DEFAULT_ZPL_TCP_PORT, getZplPrinters, type ZplPrinterConfig } from "../../storage/settings/zpl-printer";
import {
  buildZplStatusQuery,
  buildZplTestLabel,
  parseSgdQuotedValue,
  parseZplHostIdentification,
  parseZplHostStatus,
} from "./protocol";
import { disconnectBlePrinter, transactZplPrinter, type ZplExchangeOptions } from "./transport";

export const ZPL_POLL_MS = 4000;
/**
 * Shorter than the polling interval, so that a query that times out is normally over before the
 * next pass is due.
 */
const QUERY_TIMEOUT_MS = 3500;
const COMMAND_TIMEOUT_MS = 5000;
const TEST_LABEL_TIMEOUT_MS = 6000;

/**
 * Order is priority: the first fault that applies becomes `lastError`. A printer that is paused
 * because its labels ran out reports the labels.
 */
const FAULT_TEXTS = [
  ["headOpen", "Head open"],
  ["paperOut", "Out of labels / media"],
  ["ribbonOut", "Ribbon out"],
  ["paused", "Printer paused"],
  ["overTemp", "Printhead over temperature"],
] as const;

/**
 * A change in one of these makes it a different connection, and what was known of the printer is
 * dropped. Name and `enabled` are not among them, so renaming keeps the readings.
 */
const CONNECTION_FIELDS = ["transport", "host", "port", "bleAddress", "usbDeviceName"] as const;

/**
 * Where a printer starts that has no earlier status on the same connection.
 */
const NEW_STATUS = {
  phase: "idle",
  connected: false,
  online: false,
  lastOkAt: null,
  lastError: null,
  productName: "",
  serial: "",
  firmware: "",
  paperOut: false,
  headOpen: false,
  paused: false,
  ribbonOut: false,
  overTemp: false,
  formatsInBuffer: 0,
} satisfies Partial<ZplPrinterStatus>;

/** Where a printer is, for people. */
export function formatZplPrinterTarget(printer: Partial<ZplPrinterConfig> | null | undefined): string {
  // A blank transport counts as BLE. A TCP printer without a host gives an empty text, and one
  // without a port gets the default port.
  const transport = trimmedText(printer?.transport).toLowerCase() || "ble";
  const host = trimmedText(printer?.host);
  const address = trimmedText(printer?.bleAddress);
  const name = trimmedText(printer?.bleName);
  if (!printer) return "";
  if (transport === "tcp") return host && `${host}:${printer.port || DEFAULT_ZPL_TCP_PORT}`;
  if (transport === "ble") return name && address ? `${name} (${address})` : address || name;
  return transport === "usb" ? trimmedText(printer.usbDeviceName) || "Zebra USB" : "";
}

function hasSameConnection(left: ZplPrinterConfig, right: ZplPrinterConfig | undefined): boolean {
  return CONNECTION_FIELDS.every((field) => left[field] === right?.[field]);
}

/** Asks the label printers how they are, and sends them what others want printed. */
export class ZplPrinterEngine {
  private readonly listeners = createListenerSet<ZplPrinterStatus[]>((error) =>
    console.warn("[ZplPrinterEngine] listener error:", error),
  );
  private readonly pass = new SingleRun(async () => {
    await Promise.all(getZplPrinters().map((printer) => this.pollPrinter(printer)));
  });
  /**
   * Printers with a poll under way. A second poll of the same printer is skipped, not queued,
   * whether it comes from the timer or follows a command.
   */
  private readonly inFlightByPrinterId = new Set<string>();
  private pollTimer: ReturnType<typeof setInterval> | undefined;

  getStatuses(): ZplPrinterStatus[] {
    return store.getState().printer.zplPrinters;
  }

  onStatusChange(listener: (statuses: ZplPrinterStatus[]) => void): () => void {
    return this.listeners.add(listener);
  }

  /**
   * May be called again after the settings change: the old timer is cleared first, so two never
   * run side by side. Statuses are matched with the settings even if no printer is enabled, so
   * that switched-off printers show as such; only then does it return without a timer. The promise
   * settles after the first pass.
   */
  async start(): Promise<void> {
    if (isCustomerDisplayMode()) {
      this.stop();
      return;
    }
    clearInterval(this.pollTimer);
    const printers = this.syncWithConfiguredSettings();
    if (!printers.some((printer) => printer.enabled)) return;
    this.pollTimer = setInterval(() => void this.pollAll(), ZPL_POLL_MS);
    await this.pollAll();
  }

  /**
   * The statuses stay in the store as they were last; only the timer, the pass and the BLE links
   * end.
   */
  stop(): void {
    clearInterval(this.pollTimer);
    this.pass.cancel();
    for (const status of this.getStatuses()) this.closeBleLink(status);
  }

  async refresh(): Promise<void> {
    this.syncWithConfiguredSettings();
    await this.pollAll();
  }

  /** Sends raw data; the printer's status follows it. */
  async proxyZplCommand(
    printerId: string,
    payload: string | Uint8Array,
    { expectResponse = false, timeoutMs = COMMAND_TIMEOUT_MS }: ZplExchangeOptions = {},
  ): Promise<ZplTransactResult> {
    const printer = getZplPrinters().find(({ id }) => id === printerId);
    if (!printer) throw new Error(`ZPL printer not found: ${printerId}`);
    // A failed exchange rejects to the caller, and then no poll follows.
    const result = await transactZplPrinter(printer, payload, { expectResponse, timeoutMs });
    // Not awaited: the caller gets the result of the command without waiting for the status query.
    // `pollPrinter` turns a failed exchange into a status, so none is left unhandled.
    void this.pollPrinter(printer);
    return result;
  }

  async printTestLabel(printerId: string): Promise<ZplTransactResult> {
    const printer = getZplPrinters().find(({ id }) => id === printerId);
    if (!printer) throw new Error("ZPL printer not found");
    const label = buildZplTestLabel({
      name: printer.name || printer.bleName || printer.id,
      transport: printer.transport,
      target: formatZplPrinterTarget(printer),
    });
    return this.proxyZplCommand(printerId, label, { timeoutMs: TEST_LABEL_TIMEOUT_MS });
  }

  private async pollAll(): Promise<void> {
    await this.pass.start();
  }

  private updateStatuses(statuses: ZplPrinterStatus[]): void {
    dispatchZplPrintersStatus(statuses);
    this.listeners.notify(statuses);
  }

  private closeBleLink({ transport, bleAddress }: ZplPrinterConfig): void {
    if (transport === "ble" && bleAddress) void disconnectBlePrinter(bleAddress);
  }

  /** A printer that is reached elsewhere now starts afresh. */
  private syncWithConfiguredSettings(): ZplPrinterConfig[] {
    const printers = getZplPrinters();
    const known = this.getStatuses();
    for (const status of known) {
      // The BLE link is closed for a printer that was removed, switched off or moved. The old
      // status is compared, since it still holds the address that the link was opened with.
      const isUsed = printers.some((each) => each.id === status.id && each.enabled && hasSameConnection(each, status));
      if (!isUsed) this.closeBleLink(status);
    }
    this.updateStatuses(
      printers.map((printer) => {
        // Looked up by id and connection together: the same id at a new address finds nothing and
        // begins with `NEW_STATUS`.
        const former = known.find((each) => each.id === printer.id && hasSameConnection(printer, each));
        // The settings are spread over the former status, so a new name or `enabled` takes effect
        // while phase, faults and serial number are kept.
        const status: ZplPrinterStatus = {
          ...(former ?? NEW_STATUS),
          ...printer,
          target: formatZplPrinterTarget(printer),
          productName: former?.productName || printer.bleName,
        };
        if (printer.enabled) return status;
        // The connection is reset, but the identity stays for when the printer is switched on
        // again.
        return { ...status, phase: "disconnected", connected: false, online: false, lastError: null };
      }),
    );
    return printers;
  }

  private async pollPrinter(printer: ZplPrinterConfig): Promise<void> {
    const { id } = printer;
    if (!printer.enabled || this.inFlightByPrinterId.has(id)) return;
    this.inFlightByPrinterId.add(id);
    // Taken before the phase changes; `readAnswer` later falls back on the identity held here.
    const known = this.getStatuses().find((status) => status.id === id);
    // Only for a printer that isn't connected; otherwise the display would flip to "connecting" at
    // every poll.
    if (known && !known.connected) this.updateStatus(printer, { phase: "connecting" });
    // The identity is asked for until both product name and serial number are known. After that
    // the short status query is enough.
    const query = buildZplStatusQuery({ includeIdentity: !known?.productName || !known.serial });
    try {
      const answer = await transactZplPrinter(printer, query, { timeoutMs: QUERY_TIMEOUT_MS });
      this.updateStatus(printer, readAnswer(answer, known, printer));
    } catch (error) {
      const lastError = errorMessage(error, "Connection failed");
      this.updateStatus(printer, { phase: "error", connected: false, online: false, lastError });
    } finally {
      // Must happen after a failure too, or this printer would never be polled again.
      this.inFlightByPrinterId.delete(id);
    }
  }

  /** What is known of a printer that has been removed, switched off or moved meanwhile is dropped. */
  private updateStatus(printer: ZplPrinterConfig, changes: Partial<ZplPrinterStatus>): void {
    const statuses = this.getStatuses();
    const isMeant = (status: ZplPrinterStatus) =>
      status.id === printer.id && status.enabled && hasSameConnection(printer, status);
    // Checked against the store as it is now, not as it was when the query went out. Without a
    // match the listeners aren't told either.
    if (!statuses.some(isMeant)) return;
    this.updateStatuses(statuses.map((status) => (isMeant(status) ? { ...status, ...changes } : status)));
  }
}

function readAnswer(
  answer: ZplTransactResult,
  known: ZplPrinterStatus | undefined,
  printer: ZplPrinterConfig,
): Partial<ZplPrinterStatus> {
  const status = parseZplHostStatus(answer.responseText);
  const identification = parseZplHostIdentification(answer.responseText);
  // An answer without a readable host status counts as online and free of faults: the exchange
  // itself succeeded.
  const online = status?.online ?? true;
  // Identity falls back on what was known, since a short query brings none. Fault flags don't:
  // each answer replaces them, so a fault clears as soon as it is no longer reported.
  return {
    productName: identification?.productName || answer.productName || known?.productName || printer.bleName,
    serial: answer.serialNumber || parseSgdQuotedValue(answer.responseText) || known?.serial || "",
    firmware: identification?.firmware || answer.firmware || known?.firmware || "",
    paperOut: status?.paperOut ?? false,
    headOpen: status?.headOpen ?? false,
    paused: status?.paused ?? false,
    ribbonOut: status?.ribbonOut ?? false,
    overTemp: status?.overTemp ?? false,
    formatsInBuffer: status?.formatsInBuffer ?? 0,
    online,
    phase: online ? "connected" : "error",
    connected: true,
    lastOkAt: Date.now(),
    lastError: FAULT_TEXTS.find(([field]) => status?.[field])?.[1] ?? null,
  };
}

export const zplPrinterEngine = new ZplPrinterEngine();
