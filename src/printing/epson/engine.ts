/*
 * Holds at most one connection to the printer of the current settings and runs jobs over it. A job
 * waits in the queue of its printer, gets a link that is connected or being connected, and then
 * prints or sends a command. Links report changes back, and these go into the app's store, which
 * is the one place the status is kept, and from there to the listeners. A reported loss starts a
 * timer for a new attempt. Settings are read anew for each connection and each job, so a changed
 * printer needs no new engine.
 */
import { createListenerSet } from "../../base/listeners";
import { runExclusively } from "../../base/run-exclusively";
import type { PrinterState } from "../../storage/app-state";
import { dispatchPrinterStatus, store } from "../../storage/app-store";
import { isCustomerDisplayMode } from "../../storage/settings/customer-display";
import { getPrinterSettings, type PrinterSettings } from "../../storage/settings/printer";
import { getShowroomChannelClient } from "../../storage/showroom";
import { createEposLink, EPOS_PORT } from "./epos-link";
import { createNativeLink, getNativeTarget } from "./native-link";
import { isEpsonBleAvailable } from "./native-printer";
import type { CommandOptions, PrinterCommand, PrinterLink, PrintOptions } from "./printer-link";
import { createShowroomLink } from "./showroom-link";

const RECONNECT_DELAY_MS = 5000;

const NOT_CONFIGURED = {
  configured: false,
  connected: false,
  online: false,
  ip: "",
  phase: "idle",
  lastError: null,
  coverOpen: false,
  paper: "ok",
  drawerOpen: false,
  productName: "",
  serial: "",
  admin: "",
  location: "",
} satisfies Partial<PrinterState>;

/** Where the printer of the settings is and how it is reached. */
interface Route {
  /** Empty: no printer is set up. */
  target: string;
  /** As people read them. */
  ip: string;
  /**
   * Goes into the status only; the links are given the settings themselves.
   */
  port: string;
  isNative: boolean;
}

function findRoute(settings: PrinterSettings): Route {
  const { printertransport: transport, printerip } = settings;
  const target = getNativeTarget(settings);
  if (transport === "ble") return { target, ip: target, port: "BLE", isNative: true };
  if (transport === "usb") return { target, ip: target, port: "USB", isNative: true };
  // A network printer is reached through the native module where there is one, and by the page's
  // own script otherwise.
  const isNative = isEpsonBleAvailable();
  return { target, ip: printerip.trim(), port: isNative ? "8009" : EPOS_PORT, isNative };
}

interface Connection {
  link: PrinterLink;
  /** Settles when the attempt has ended either way. */
  opened: Promise<void>;
}

/** Keeps the receipt printer connected, tells how it is, and prints on it, one job after the other. */
export class PrinterEngine {
  private readonly listeners = createListenerSet<PrinterState>((error) =>
    console.error("[PrinterEngine] listener failed:", error),
  );
  private connection: Connection | undefined;
  private reconnectTimer: ReturnType<typeof setTimeout> | undefined;
  private stopPresence: (() => void) | undefined;

  getStatus(): PrinterState {
    return store.getState().printer;
  }

  onStatusChange(listener: (status: PrinterState) => void): () => void {
    return this.listeners.add(listener);
  }

  /** A connection that stands or is being made is kept. */
  async start(): Promise<void> {
    // A customer display holds no printer connection, not even one from before the mode was
    // switched on.
    if (isCustomerDisplayMode()) {
      this.stop();
      return;
    }
    // Subscribed once, however often start is called, until stop ends it. Presence leads to an
    // attempt only while no printer is configured, so a working connection isn't disturbed.
    this.stopPresence ??= getShowroomChannelClient().onPresence(() => {
      if (!isCustomerDisplayMode() && !this.getStatus().configured) void this.connect();
    });
    await (this.connection?.opened ?? this.connect());
  }

  stop(): void {
    this.stopPresence?.();
    this.stopPresence = undefined;
    this.disconnect();
    // The phase must be "idle": "disconnected" would make publish plan a new attempt.
    this.publish({ connected: false, online: false, phase: "idle" });
  }

  async restart(): Promise<void> {
    this.stop();
    await this.start();
  }

  /**
   * Waits for an attempt under way, starts over without a connection, and otherwise asks the link.
   */
  async refresh(): Promise<void> {
    const { connection } = this;
    const { connected, phase } = this.getStatus();
    if (connection && phase === "connecting") return connection.opened;
    if (!connection || !connected) return this.restart();
    try {
      await connection.link.refresh();
    } catch {
      // While the link was asked, another connection may have taken its place; that one must not
      // be torn down.
      if (this.connection === connection) await this.restart();
    }
  }

  async printBitmap(bitmap: string | { dataUrl?: string }, options: PrintOptions = {}): Promise<unknown> {
    const dataUrl = typeof bitmap === "string" ? bitmap : bitmap?.dataUrl;
    if (!dataUrl) throw new Error("No receipt image to print");
    const startedAt = performance.now();
    // Speed and density of the settings are defaults: the caller's options are spread last and
    // win.
    const result = await this.runJob((link, { printSpeed, printDensity }) =>
      link.print(dataUrl, { printSpeed, printDensity, ...options }),
    );
    console.log(`[PrinterEngine] printBitmap completed in ${(performance.now() - startedAt).toFixed(1)}ms`);
    return result;
  }

  cutPaper(options?: Pick<CommandOptions, "cut">): Promise<unknown> {
    return this.runCommand("cut", options);
  }

  pulseDrawer(options?: Pick<CommandOptions, "drawer" | "time">): Promise<unknown> {
    return this.runCommand("pulse", options);
  }

  cutAndPulse(options?: CommandOptions): Promise<unknown> {
    return this.runCommand("cutAndPulse", options);
  }

  private runCommand(command: PrinterCommand, options: CommandOptions = {}): Promise<unknown> {
    return this.runJob((link) => link.command(command, options));
  }

  /** Each printer has a queue of its own: a new one doesn't wait for what the old one still owes. */
  private runJob(job: (link: PrinterLink, settings: PrinterSettings) => Promise<unknown>): Promise<unknown> {
    const { target } = findRoute(getPrinterSettings());
    return runExclusively(`receipt printer ${target}`, async () => {
      // Read again when the job's turn has come, because the printer may have been changed during
      // the wait.
      const settings = getPrinterSettings();
      // Chosen while the job waited: its own queue keeps the jobs apart.
      if (findRoute(settings).target !== target) return this.runJob(job);
      return job(await this.getReadyLink(settings), settings);
    });
  }

  private async getReadyLink(settings: PrinterSettings): Promise<PrinterLink> {
    // A function, since the answer is needed twice: before connecting and after it.
    const isReady = () => this.connection !== undefined && this.getStatus().connected;
    if (!isReady()) {
      if (settings.printertransport !== "showroom" && !findRoute(settings).target) {
        throw new Error("Printer is not configured");
      }
      const isConnecting = this.getStatus().phase === "connecting";
      // An attempt under way is joined. Calling connect here would close it and begin again.
      await (isConnecting && this.connection ? this.connection.opened : this.connect());
    }
    // A failed attempt doesn't throw but only settles, so the state is checked once more, and the
    // error the link reported becomes the job's error.
    if (!this.connection || !isReady()) throw new Error(this.getStatus().lastError || "Failed to connect to printer");
    return this.connection.link;
  }

  /** Always to the printer of the present settings; what was there before is closed and no longer heard. */
  private async connect(): Promise<void> {
    this.disconnect();
    const settings = getPrinterSettings();
    const { target, ip, port, isNative } = findRoute(settings);
    const isShowroom = settings.printertransport === "showroom";
    if (!isShowroom && !target) {
      this.publish({ ...NOT_CONFIGURED, port });
      return;
    }
    const report = (changes: Partial<PrinterState>) => {
      // Drops what a replaced or stopped link still reports. A link must not report while it is
      // being created, because the constant read here has no value until then.
      if (this.connection?.link === link) this.publish(changes);
    };
    const createLink = isNative ? createNativeLink : createEposLink;
    const link = isShowroom ? createShowroomLink(report) : createLink(settings, report);
    const connection: Connection = { link, opened: Promise.resolve() };
    // Set before open is called: a report that comes during opening would be dropped otherwise.
    // Until then opened is a settled promise as a placeholder.
    this.connection = connection;
    if (!isShowroom) {
      const productName = settings.printerblename;
      // Another address means another printer, whose serial number and location aren't known yet.
      // With the same address they are kept through a reconnect.
      const isAnother = ip !== this.getStatus().ip;
      this.publish({
        configured: true,
        connected: false,
        online: false,
        ip,
        port,
        ...(isAnother && { productName, serial: "", admin: "", location: "" }),
        ...(productName && { productName }),
        phase: "connecting",
        lastError: null,
      });
    }
    connection.opened = link.open();
    await connection.opened;
  }

  private disconnect(): void {
    clearTimeout(this.reconnectTimer);
    this.reconnectTimer = undefined;
    const { connection } = this;
    // Unset before closing, so that nothing the link reports while it closes is published.
    this.connection = undefined;
    connection?.link.close();
  }

  private publish(changes: Partial<PrinterState>): void {
    dispatchPrinterStatus(changes);
    // A connection makes a planned attempt needless. Phases other than "disconnected" plan none.
    if (changes.connected) {
      clearTimeout(this.reconnectTimer);
      this.reconnectTimer = undefined;
    } else if (changes.phase === "disconnected") {
      this.scheduleReconnect();
    }
    this.listeners.notify(this.getStatus());
  }

  /** Several losses one after the other lead to one attempt. */
  private scheduleReconnect(): void {
    // A timer that is already running is kept and not extended: losses at 0 and 3 seconds lead to
    // one attempt at 5. When it fires, the printer may be connected again or no longer configured.
    this.reconnectTimer ??= setTimeout(() => {
      this.reconnectTimer = undefined;
      const { configured, connected } = this.getStatus();
      if (configured && !connected) void this.connect();
    }, RECONNECT_DELAY_MS);
  }
}

export const printerEngine = new PrinterEngine();
