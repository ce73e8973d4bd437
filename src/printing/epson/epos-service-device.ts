import { bytesToBase64 } from "../../base/bytes";
import { isRecord } from "../../base/values";
import { getDeployment } from "../../platform/deployment";
import { toDots } from "../escpos/raster";
import type { PixelSource } from "../render/png-canvas";
import { ASB_STATUS } from "./asb-status";
import type { EposDevice, EposPrinter, EposResult } from "./epos-sdk";

const SERVICE_PATH = "/cgi-bin/epos/service.cgi";
const PRINT_NAMESPACE = "http://www.epson-pos.com/schemas/2011/03/epos-print";
/** The printer gives up a little earlier, so that its own reason arrives. */
const ANSWER_GRACE_MS = 2_000;
const PRINT_TIMEOUT_MS = 28_000;
const CONNECT_TIMEOUT_MS = 5_000;
/** An answer has some hundred. */
const MAX_ANSWER_CHARS = 10_000;

/** A page served over https may not talk to a printer without. */
function listAddresses(ip: string): string[] {
  const { printerHttpPort, printerHttpsPort } = getDeployment();
  const secure = `https://${ip}:${printerHttpsPort}`;
  return globalThis.location?.protocol === "https:" ? [secure] : [`http://${ip}:${printerHttpPort}`, secure];
}

/** One element without content, all of whose attributes are words and numbers. */
function readResponse(xml: string): EposResult | undefined {
  const attributes = /<(?:\w+:)?response\b([^>]*)>/.exec(xml)?.[1];
  if (attributes === undefined) return undefined;
  const read = (name: string) => new RegExp(`\\b${name}="([^"]*)"`).exec(attributes)?.[1] ?? "";
  return {
    success: /^(?:true|1)$/.test(read("success")),
    code: read("code"),
    status: Number(read("status")) >>> 0,
    battery: Number(read("battery")) || 0,
  };
}

/** As much of it as an answer may have: whatever else runs at the printer's address could send for ever. */
async function readStart(response: Response): Promise<string> {
  const reader = response.body?.getReader();
  const decoder = new TextDecoder();
  let text = "";
  while (text.length < MAX_ANSWER_CHARS) {
    const piece = await reader?.read();
    if (!piece?.value) return text;
    text += decoder.decode(piece.value, { stream: true });
  }
  await reader?.cancel();
  return text;
}

/** Sends one document to the printer's web service. An empty one asks for the status. */
async function exchange(
  base: string,
  deviceId: string,
  elements: string,
  timeoutMs: number,
  signal: AbortSignal,
): Promise<EposResult> {
  const response = await fetch(`${base}${SERVICE_PATH}?devid=${deviceId}&timeout=${timeoutMs}`, {
    method: "POST",
    headers: { "Content-Type": "text/xml; charset=utf-8", SOAPAction: '""' },
    body: `<?xml version="1.0" encoding="utf-8"?><s:Envelope xmlns:s="http://schemas.xmlsoap.org/soap/envelope/"><s:Body><epos-print xmlns="${PRINT_NAMESPACE}">${elements}</epos-print></s:Body></s:Envelope>`,
    signal: AbortSignal.any([signal, AbortSignal.timeout(timeoutMs + ANSWER_GRACE_MS)]),
  });
  const result = response.ok ? readResponse(await readStart(response)) : undefined;
  if (!result) throw Object.assign(new Error(`The printer's service answers with HTTP ${response.status}`), response);
  return result;
}

/**
 * The maker's script, as far as the till uses it, over the web service in the printer. The messages follow the published
 * manuals; they have not been tried on a printer.
 */
export class EposServiceDevice implements EposDevice {
  private readonly ending = new AbortController();
  private base = "";

  connect(ip: string, _port: string, callback: (code: string) => void): void {
    void this.findAddress(ip).then((code) => {
      if (!this.ending.signal.aborted) callback(code);
    });
  }

  isConnected(): boolean {
    return this.base !== "" && !this.ending.signal.aborted;
  }

  createDevice(
    id: string,
    _type: unknown,
    _options: unknown,
    callback: (printer: EposPrinter | null, code: string) => void,
  ): void {
    const { signal } = this.ending;
    exchange(this.base, id, "", CONNECT_TIMEOUT_MS, signal).then(
      ({ code }) => {
        if (signal.aborted) return;
        if (code === "DeviceNotFound") callback(null, "DEVICE_NOT_FOUND");
        else callback(new ServicePrinter(this.base, id, signal), "OK");
      },
      () => !signal.aborted && callback(null, "DEVICE_OPEN_ERROR"),
    );
  }

  deleteDevice(printer: EposPrinter): void {
    printer.stopMonitor();
  }

  disconnect(): void {
    this.ending.abort();
  }

  private async findAddress(ip: string): Promise<string> {
    let isBlocked = false;
    for (const base of listAddresses(ip)) {
      try {
        await exchange(base, "local_printer", "", CONNECT_TIMEOUT_MS, this.ending.signal);
        this.base = base;
        return base.startsWith("https:") ? "SSL_CONNECT_OK" : "OK";
      } catch (error) {
        // All that a page learns of a refused certificate, a blocked network or a missing printer.
        isBlocked ||= error instanceof TypeError;
      }
    }
    return isBlocked ? "BROWSER_BLOCKED" : "ERROR_TIMEOUT";
  }
}

type PrinterEvent = Extract<keyof EposPrinter, `on${string}`>;

/** By bit: the event when it is set, and when none of the group is. */
const STATUS_EVENTS: [events: [bit: number, event: PrinterEvent][], clear: PrinterEvent][] = [
  [
    [
      [ASB_STATUS.NO_RESPONSE, "onpoweroff"],
      [ASB_STATUS.OFF_LINE, "onoffline"],
    ],
    "ononline",
  ],
  [[[ASB_STATUS.COVER_OPEN, "oncoveropen"]], "oncoverok"],
  [
    [
      [ASB_STATUS.RECEIPT_END, "onpaperend"],
      [ASB_STATUS.RECEIPT_NEAR_END, "onpapernearend"],
    ],
    "onpaperok",
  ],
  [[[ASB_STATUS.DRAWER_KICK, "ondrawerclosed"]], "ondraweropen"],
];

class ServicePrinter implements EposPrinter {
  message = "";
  timeout = 10_000;
  interval = 3_000;
  readonly CUT_FEED = "feed";
  readonly DRAWER_1 = "drawer_1";
  readonly PULSE_100 = "pulse_100";
  onreceive: EposPrinter["onreceive"];
  onerror: EposPrinter["onerror"];
  onstatuschange: EposPrinter["onstatuschange"];
  private monitor: ReturnType<typeof setTimeout> | undefined;
  private isPrinting = false;
  private status: number | undefined;

  constructor(
    private readonly base: string,
    private readonly id: string,
    private readonly signal: AbortSignal,
  ) {
    signal.addEventListener("abort", () => this.stopMonitor());
  }

  addCommand(bytes: string): void {
    const digits = Array.from(bytes, (character) => character.charCodeAt(0).toString(16).padStart(2, "0"));
    this.message += `<command>${digits.join("")}</command>`;
  }

  addCut(type: string): void {
    this.message += `<cut type="${type}"/>`;
  }

  addPulse(drawer: string, time: string): void {
    this.message += `<pulse drawer="${drawer}" time="${time}"/>`;
  }

  print(image: PixelSource, cut: boolean, mode: string): void {
    const { bytesPerRow, rowCount, bits } = toDots(image);
    const size = `width="${bytesPerRow * 8}" height="${rowCount}"`;
    this.message += `<image ${size} color="color_1" mode="${mode}" align="left">${bytesToBase64(bits)}</image>`;
    if (cut) this.addCut(this.CUT_FEED);
    this.send();
  }

  send(): void {
    const document = this.message;
    this.message = "";
    this.isPrinting = true;
    exchange(this.base, this.id, document, PRINT_TIMEOUT_MS, this.signal)
      .then(
        (result) => {
          if (this.signal.aborted) return;
          // With its own spooler switched on, the printer answers before it prints and tells no status.
          if (result.status !== ASB_STATUS.PRINT_SUCCESS && result.status !== ASB_STATUS.SPOOLER_IS_STOPPED) {
            this.takeStatus(result.status);
          }
          this.onreceive?.(result);
        },
        (error: { status?: number; message: string }) => {
          if (!this.signal.aborted) this.onerror?.({ status: error.status ?? 0, responseText: error.message });
        },
      )
      .finally(() => {
        this.isPrinting = false;
      });
  }

  startMonitor(): void {
    this.monitor = setTimeout(async () => {
      // The printer may refuse a question while it prints; the job's own answer tells the status.
      if (!this.isPrinting) await this.askStatus();
      if (this.monitor) this.startMonitor();
    }, this.interval);
    if (this.status === undefined) void this.askStatus();
  }

  stopMonitor(): void {
    clearTimeout(this.monitor);
    this.monitor = undefined;
  }

  private async askStatus(): Promise<void> {
    try {
      const { status } = await exchange(this.base, this.id, "", this.timeout, this.signal);
      if (!this.signal.aborted) this.takeStatus(status);
    } catch {
      if (!this.signal.aborted) this.takeStatus(((this.status ?? 0) | ASB_STATUS.NO_RESPONSE) >>> 0);
    }
  }

  /** The first status counts as a change of everything. */
  private takeStatus(status: number): void {
    const former = this.status;
    this.status = status;
    if (status === former) return;
    this.onstatuschange?.(status);
    const handlers = this as EposPrinter;
    for (const [events, clear] of STATUS_EVENTS) {
      const findEvent = (word: number) => events.find(([bit]) => (word & bit) !== 0)?.[1] ?? clear;
      const event = findEvent(status);
      if (former === undefined || event !== findEvent(former)) (handlers[event] as (() => void) | undefined)?.();
    }
  }
}

type EposDeviceClass = new () => EposDevice;

/** An installation may add the maker's script to the page; without it, the printer's web service does the same. */
export function createEposDevice(): EposDevice {
  const root = globalThis as { epson?: unknown; ePOSDevice?: unknown };
  const found = (isRecord(root.epson) && root.epson.ePOSDevice) || root.ePOSDevice;
  const Device = (typeof found === "function" ? found : EposServiceDevice) as EposDeviceClass;
  return new Device();
}
