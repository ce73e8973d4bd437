import { randomInt } from "node:crypto";
import { type AddressInfo, createServer, type Socket } from "node:net";
import {
  createMessageReader,
  type DeviceMessage,
  MAX_REQUEST_BYTES,
  TSE_DEVICE_ID,
  writeMessage,
} from "../host/modules/epson-device-wire";
import { createPrinterUnit, type PrinterUnit } from "./tse/printer-unit";

export type PrinterTseMishap = "none" | "stall" | "drop-after-signing" | "silent-after-signing";

export interface PrinterTsePeer {
  host: string;
  port: number;
  unit: PrinterUnit;
  /** Names of the TSE functions in the order in which they came. */
  calls: string[];
  setMishap(mishap: PrinterTseMishap): void;
  setDelay(delayMs: number): void;
  close(): Promise<void>;
}

export interface PrinterTseOptions {
  port?: number;
  /** That of a stopped peer brings its TSE back, without its clock. */
  unit?: PrinterUnit;
}

/** A receipt printer's device service with a TSE behind it. One connection at a time may hold the TSE. */
export async function startPrinterTse(options: PrinterTseOptions = {}): Promise<PrinterTsePeer> {
  const unit = options.unit ?? createPrinterUnit();
  unit.losePower();
  const calls: string[] = [];
  const sockets = new Set<Socket>();
  let holder: Socket | null = null;
  let mishap: PrinterTseMishap = "none";
  let delayMs = 0;

  function serve(socket: Socket): void {
    const clientId = String(randomInt(1e9, 2e9));
    const logins = unit.newLogins();
    let isWorking = false;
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
      if (!(timeout >= 100 && timeout <= 120_000) || Buffer.byteLength(text) > MAX_REQUEST_BYTES) {
        answer(false, "ERROR_PARMETER");
        return;
      }
      if (isWorking) {
        answer(false, "ERROR_DEVICE_BUSY");
        return;
      }
      isWorking = true;
      const request = JSON.parse(text);
      calls.push(request.function);
      if (delayMs) await new Promise((resolve) => setTimeout(resolve, delayMs));
      if (mishap === "stall") return;
      const isKnownForm = request.storage?.type === "TSE" && request.compress?.required === false;
      const result = isKnownForm
        ? unit.operate(logins, request.function, request.input)
        : { result: "JSON_ERROR_INVALID_PARAMETER" };
      const isSigning = ["StartTransaction", "FinishTransaction"].includes(request.function);
      if (mishap === "silent-after-signing" && isSigning) return;
      isWorking = false;
      if (mishap === "drop-after-signing" && isSigning) socket.destroy();
      else answer(true, "SUCCESS", JSON.stringify(result));
    }

    const handlers: Record<string, (message: DeviceMessage) => void> = {
      open_device(message) {
        const isTse = message.field("device_id") === TSE_DEVICE_ID && message.field("type") === "type_storage";
        let code = isTse ? "OK" : "DEVICE_NOT_FOUND";
        if (isTse && holder && holder !== socket) code = "DEVICE_IN_USE";
        if (code === "OK") holder = socket;
        send("open_device", { device_id: message.field("device_id") ?? "", code, data_id: "" });
      },
      close_device() {
        const code = holder === socket ? "OK" : "DEVICE_NOT_OPEN";
        if (holder === socket) holder = null;
        send("close_device", { device_id: TSE_DEVICE_ID, code, data_id: "" });
      },
      disconnect(message) {
        send("disconnect", { code: message.field("client_id") === clientId ? "OK" : "PARAM_ERROR" });
      },
      device_data(message) {
        if (holder !== socket) refuse("DEVICE_NOT_OPEN");
        else void operate(message).catch(() => refuse("SYSTEM_ERROR"));
      },
    };

    sockets.add(socket);
    socket.on("error", () => {});
    socket.on("close", () => {
      sockets.delete(socket);
      if (holder === socket) holder = null;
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

  const server = createServer(serve);
  await new Promise<void>((resolve, reject) => {
    server.once("error", reject);
    server.listen(options.port ?? 0, "127.0.0.1", resolve);
  });
  return {
    host: "127.0.0.1",
    port: (server.address() as AddressInfo).port,
    unit,
    calls,
    setMishap(next) {
      mishap = next;
    },
    setDelay(next) {
      delayMs = next;
    },
    close: () =>
      new Promise((resolve) => {
        server.close(() => resolve());
        for (const socket of sockets) socket.destroy();
      }),
  };
}
