/*
 * Simulates a receipt printer's device service over TCP, with a TSE that one session at a time may
 * use. A connection is greeted with its `client_id`, claims the TSE by `open_device` and then
 * sends `device_data`, which `operate` checks, hands to `unit` and answers. The holder, the busy
 * mark, the mishap and the delay are shared by all connections, while each has logins of its own.
 * A session outlives its socket, so a till that reconnects has to disconnect its old `client_id`
 * or wait.
 */
import { randomInt } from "node:crypto";
import { type AddressInfo, createServer, type Socket } from "node:net";
import {
  createMessageReader,
  type DeviceMessage,
  MAX_REQUEST_BYTES,
  TSE_DEVICE_ID,
  writeMessage,
} from "../host/modules/epson-device-wire";
import { createGate } from "./gate";
import { listen } from "./listen";
import { createPrinterUnit, type PrinterUnit } from "./tse/printer-unit";

/** With "silent-after-signing" the printer itself reports the time-out; with "stall" nothing comes at all. */
export type PrinterTseMishap = "none" | "stall" | "drop-after-signing" | "silent-after-signing";

/** A connection that broke off keeps the TSE for about this long, unless its till disconnects it afterwards. */
const LOST_SESSION_MS = 60_000;

export interface PrinterTsePeer {
  host: string;
  port: number;
  unit: PrinterUnit;
  /** Names of the TSE functions in the order in which they came. */
  calls: string[];
  setMishap(mishap: PrinterTseMishap): void;
  setDelay(delayMs: number): void;
  /** Lets the TSE's answers wait, until the answer is called. */
  hold(): () => void;
  /** As when tills crash or cables are pulled. */
  dropConnections(): void;
  close(): Promise<void>;
}

export interface PrinterTseOptions {
  port?: number;
  /** That of a stopped peer brings its TSE back, without its clock. */
  unit?: PrinterUnit;
}

/** A receipt printer's device service with a TSE behind it. One session at a time holds the TSE, by its `client_id`. */
export async function startPrinterTse(options: PrinterTseOptions = {}): Promise<PrinterTsePeer> {
  const unit = options.unit ?? createPrinterUnit();
  unit.losePower();
  const calls: string[] = [];
  const sockets = new Set<Socket>();
  const sessions = new Set<string>();
  let holder = "";
  let isWorking = false;
  let mishap: PrinterTseMishap = "none";
  let delayMs = 0;
  const gate = createGate();

  function endSession(id: string): void {
    sessions.delete(id);
    // The timer of a lost session may fire after another one has claimed the TSE, which must then
    // keep it.
    if (holder === id) holder = "";
  }

  function serve(socket: Socket): void {
    const clientId = String(randomInt(1e9, 2e9));
    const logins = unit.newLogins();
    sessions.add(clientId);
    const send = (name: string, fields: Parameters<typeof writeMessage>[1]) => socket.write(writeMessage(name, fields));
    const refuse = (code: string) =>
      send("error", { sequence: 0, device_id: TSE_DEVICE_ID, code, data: "", data_id: "" });

    async function operate(message: DeviceMessage): Promise<void> {
      const answer = (success: boolean, code: string, resultdata = "") =>
        send("device_data", {
          sequence: 0,
          device_id: TSE_DEVICE_ID,
          data: { type: "operateresult", success: String(success), code, resultdata },
          data_id: "",
        });
      const timeout = Number(message.field("timeout"));
      const text = message.field("requestdata") ?? "";
      // Negated so that NaN, which fails both comparisons, is turned away as well. 100 and 120,000
      // themselves are allowed, and the text is measured in bytes, not characters.
      if (!(timeout >= 100 && timeout <= 120_000) || Buffer.byteLength(text) > MAX_REQUEST_BYTES) {
        answer(false, "ERROR_PARMETER");
        return;
      }
      if (isWorking) {
        answer(false, "ERROR_DEVICE_BUSY");
        return;
      }
      // Set with no `await` since the check above, so a request from another connection can't slip
      // in between.
      isWorking = true;
      const request = JSON.parse(text);
      calls.push(request.function);
      // The call is recorded but never reaches the unit, and as no timer has started, not even a
      // time-out is reported.
      if (mishap === "stall") {
        isWorking = false;
        return;
      }
      // The TSE works on: the till never learns what became of the request.
      let isTimedOut = false;
      // With a timeout of 5,000 and a delay of 6,000, the till gets ERROR_TIMEOUT after five
      // seconds. After six the unit still carries out the request, and `isTimedOut` holds back the
      // second answer.
      const timer = setTimeout(() => {
        isTimedOut = true;
        answer(false, "ERROR_TIMEOUT");
      }, timeout);
      await gate.pass();
      if (delayMs) await new Promise((resolve) => setTimeout(resolve, delayMs));
      const isKnownForm = request.storage?.type === "TSE" && request.compress?.required === false;
      // Even this error goes out with `success` true and the code SUCCESS: the failure stands only
      // in `resultdata`.
      const result = isKnownForm
        ? unit.operate(logins, request.function, request.input)
        : { result: "JSON_ERROR_INVALID_PARAMETER" };
      isWorking = false;
      const isSigning = ["StartTransaction", "FinishTransaction"].includes(request.function);
      // Has to come before `clearTimeout`: the timer runs on and reports ERROR_TIMEOUT, although
      // the unit has already handled the request.
      if (isSigning && mishap === "silent-after-signing") return;
      clearTimeout(timer);
      if (isSigning && mishap === "drop-after-signing") socket.destroy();
      else if (!isTimedOut) answer(true, "SUCCESS", JSON.stringify(result));
    }

    const handlers: Record<string, (message: DeviceMessage) => void> = {
      open_device(message) {
        const isTse = message.field("device_id") === TSE_DEVICE_ID && message.field("type") === "type_storage";
        let code = isTse ? "OK" : "DEVICE_NOT_FOUND";
        if (isTse && holder && holder !== clientId) code = "DEVICE_IN_USE";
        if (code === "OK") holder = clientId;
        send("open_device", { device_id: message.field("device_id") ?? "", code, data_id: "" });
      },
      close_device() {
        const code = holder === clientId ? "OK" : "DEVICE_NOT_OPEN";
        if (holder === clientId) holder = "";
        send("close_device", { device_id: TSE_DEVICE_ID, code, data_id: "" });
      },
      disconnect(message) {
        // The id comes from the message, not from this connection, so a reconnected till can free
        // the TSE that its broken session still holds.
        const id = message.field("client_id") ?? "";
        const isKnown = sessions.has(id);
        endSession(id);
        send("disconnect", { code: isKnown ? "OK" : "PARAM_ERROR" });
      },
      device_data(message) {
        if (holder !== clientId) refuse("DEVICE_NOT_OPEN");
        else void operate(message).catch(() => refuse("SYSTEM_ERROR"));
      },
    };

    sockets.add(socket);
    socket.on("error", () => {});
    socket.on("close", () => {
      sockets.delete(socket);
      // Also runs after a proper disconnect and then finds nothing left to end. `unref` keeps the
      // timer from holding the process open for a minute.
      setTimeout(() => endSession(clientId), LOST_SESSION_MS).unref();
    });
    socket.on(
      "data",
      createMessageReader((message) => {
        const handle = handlers[message.name];
        if (handle) handle(message);
        else refuse("COMMAND_ILLEGAL");
      }),
    );
    send("connect", { data: { client_id: clientId, protocol_version: "2.0" } });
  }

  const dropConnections = () => {
    for (const socket of sockets) socket.destroy();
  };
  const server = createServer(serve);
  await listen(server, options.port);
  return {
    host: "127.0.0.1",
    port: (server.address() as AddressInfo).port,
    unit,
    calls,
    // Meets requests under way too: the signing mishaps are looked at after the wait, "stall"
    // before it.
    setMishap(next) {
      mishap = next;
    },
    setDelay(next) {
      delayMs = next;
    },
    hold: gate.shut,
    dropConnections,
    close: () =>
      new Promise((resolve) => {
        // Stops new connections first, but calls back only when the existing ones have ended,
        // which is why they are dropped right after.
        server.close(() => resolve());
        dropConnections();
      }),
  };
}
