/*
 * Opens the printer's TSE over one TCP connection and returns a session that sends requests to it.
 * createLine turns the socket's events into promises: its callers send a message, then wait for an
 * answer by name until a deadline. openDeviceSession waits for the greeting, openTse claims the
 * device, and createSession serves requests until it is closed. The first failure of the line is
 * kept, so that from then on isOpen is false and later waits reject with the same reason.
 */
import { connect, type Socket } from "node:net";
import { setTimeout as sleep } from "node:timers/promises";
import { createMessageReader, type DeviceMessage, deviceRequests, MIN_TIMEOUT_MS } from "./epson-device-wire";
import type { TseSessions } from "./epson-tse-sessions";

/** Between two requests, a printer tells little by itself. */
const MAX_UNASKED_MESSAGES = 100;
const CLOSING_LIMIT_MS = 1_000;
const IN_USE_PAUSE_MS = 200;
const BUSY_PAUSE_MS = 100;

/**
 * The code is either the printer's own or one set here. operate relies on it to tell a missing
 * answer from a refusal.
 */
export class DeviceServiceError extends Error {
  constructor(
    message: string,
    readonly code: string,
    /** Whether the printer's device service had answered at all. */
    readonly isPrinterReachable: boolean,
  ) {
    super(message);
  }
}

export interface DeviceSession {
  isOpen(): boolean;
  operate(requestJson: string, timeoutMs: number): Promise<string>;
  close(): Promise<void>;
}

/** The printer answers a little before this limit, so that its own reason arrives. */
const ANSWER_GRACE_MS = 2_000;

/** One connection that holds the printer's TSE. One request at a time: answers don't say which one they belong to. */
export async function openDeviceSession(
  host: string,
  port: number,
  deadline: number,
  sessions: TseSessions,
): Promise<DeviceSession> {
  const printer = `${host}:${port}`;
  const line = createLine(connect({ host, port, keepAlive: true, noDelay: true }));
  try {
    const greeting = await line.receive(["connect"], deadline, "CONNECT_FAILED");
    const clientId = greeting.field("client_id") ?? "";
    // lostId is asked for before begin is told the new client id. begin follows only once the TSE
    // is open, so a failed opening announces no session.
    await openTse(line, deadline, sessions.lostId(printer));
    sessions.begin(printer, clientId);
    const session = createSession(line, clientId, () => sessions.end(printer));
    sessions.hold(printer, session);
    return session;
  } catch (error) {
    // Without this, a failed opening would leave a socket that nobody holds and nobody can close.
    line.destroy();
    throw error;
  }
}

/**
 * If the TSE is in use and lostId is known, that client is disconnected, once at most, and the TSE
 * is asked for again without a pause. The loop doubles pauseMs on this path too, so the next pause
 * lies between 400 and 800 ms instead of 200 and 400.
 */
async function openTse(line: Line, deadline: number, lostId?: string): Promise<void> {
  let ownId = lostId;
  for (let pauseMs = IN_USE_PAUSE_MS; ; pauseMs *= 2) {
    line.send(deviceRequests.open());
    const answer = await line.receive(["open_device"], deadline, "DEVICE_OPEN_TIMEOUT");
    const code = answer.field("code") ?? "";
    if (code === "OK") return;
    if (code === "DEVICE_IN_USE" && ownId) {
      line.send(deviceRequests.disconnect(ownId));
      await line.receive(["disconnect"], deadline, "DEVICE_OPEN_TIMEOUT");
      ownId = undefined;
      continue;
    }
    // Another till holds the TSE for a moment; pauses of unequal length keep two tills from colliding for ever.
    const nextPauseMs = pauseMs * (1 + Math.random());
    // Only a TSE in use is worth another try, and only if the pause ends before the deadline.
    // Other codes are thrown at once.
    if (code !== "DEVICE_IN_USE" || Date.now() + nextPauseMs > deadline) {
      throw new DeviceServiceError(
        `The printer's TSE could not be opened (${code})`,
        code || "DEVICE_OPEN_ERROR",
        true,
      );
    }
    await sleep(nextPauseMs);
  }
}

function createSession(line: Line, clientId: string, onEnded: () => void): DeviceSession {
  let sequence = 0;
  return {
    isOpen: line.isOpen,
    async operate(requestJson, timeoutMs) {
      const deadline = Date.now() + timeoutMs;
      try {
        for (;;) {
          const leftMs = Math.max(MIN_TIMEOUT_MS, deadline - Date.now());
          // Each try gets a new number and only the time that is left: of 5,000 ms, a busy answer
          // after 50 ms and the pause leave about 4,850.
          line.send(deviceRequests.operate(++sequence, leftMs, requestJson));
          const answer = await line.receive(["device_data"], Date.now() + leftMs + ANSWER_GRACE_MS, "TSE_TIMEOUT");
          const result = answer.field("resultdata");
          if (result) return result;
          const code = answer.field("code") || "NO_RESULT";
          // The TSE still works on a request that has timed out; this one was not begun.
          if (code !== "ERROR_DEVICE_BUSY" || Date.now() + BUSY_PAUSE_MS > deadline) {
            throw new DeviceServiceError(`The printer did not carry out the TSE request (${code})`, code, true);
          }
          await sleep(BUSY_PAUSE_MS);
        }
      } catch (error) {
        // A late answer would pass for the answer to the next request.
        if ((error as DeviceServiceError).code === "TSE_TIMEOUT") line.destroy();
        throw error;
      }
    },
    async close() {
      // One limit for both answers together, so that closing takes about a second at most.
      const deadline = Date.now() + CLOSING_LIMIT_MS;
      try {
        line.send(deviceRequests.close());
        await line.receive(["close_device"], deadline, "CLOSE_TIMEOUT");
        line.send(deviceRequests.disconnect(clientId));
        await line.receive(["disconnect"], deadline, "CLOSE_TIMEOUT");
        // Reached only when the printer has confirmed both steps; after a timeout or a lost
        // connection, sessions hears of no end.
        onEnded();
      } catch {
        // The connection ends in any case.
      }
      line.destroy();
    },
  };
}

interface Line {
  isOpen(): boolean;
  send(message: Buffer): void;
  receive(names: readonly string[], deadline: number, timeoutCode: string): Promise<DeviceMessage>;
  destroy(): void;
}

function createLine(socket: Socket): Line {
  // Room for one wait. A second receive before the first is settled would replace it, so callers
  // await each answer before they go on.
  let waiting: { names: readonly string[]; settle(outcome: DeviceMessage | Error): void } | undefined;
  let failure: DeviceServiceError | undefined;
  let hasAnswered = false;
  let unaskedMessages = 0;

  const end = (reason: string, code: string) => {
    // destroy makes the socket emit "close", which leads back here; the first reason must survive
    // that. hasAnswered is read now, as it stood when the line failed.
    failure ??= new DeviceServiceError(reason, code, hasAnswered);
    waiting?.settle(failure);
    socket.destroy();
  };
  // An error message settles the current wait whatever names it asks for. A message that fits no
  // wait is counted, and the 101st since the last send throws into the data handler, which ends
  // the line.
  const read = createMessageReader((message) => {
    hasAnswered = true;
    if (waiting && message.name === "error") {
      const code = message.field("code") ?? "";
      waiting.settle(new DeviceServiceError(`The printer refused the request (${code})`, code, true));
    } else if (waiting?.names.includes(message.name)) {
      waiting.settle(message);
    } else if (++unaskedMessages > MAX_UNASKED_MESSAGES) throw new Error("The printer sends without end");
  });
  socket.on("data", (chunk: Buffer) => {
    try {
      read(chunk);
    } catch (error) {
      end((error as Error).message, "PROTOCOL_ERROR");
    }
  });
  socket.on("error", (error) => end(`No connection to the printer: ${error.message}`, "CONNECT_FAILED"));
  socket.on("close", () => end("The printer closed the connection", "CONNECTION_LOST"));

  return {
    isOpen: () => !failure,
    send(message) {
      unaskedMessages = 0;
      if (!failure) socket.write(message);
    },
    receive(names, deadline, timeoutCode) {
      return new Promise((resolve, reject) => {
        if (failure) return reject(failure);
        // Running out of time settles this wait alone and leaves the line open; whether to destroy
        // it is up to the caller.
        const timer = setTimeout(
          () => waiting?.settle(new DeviceServiceError("The printer did not answer in time", timeoutCode, hasAnswered)),
          Math.max(0, deadline - Date.now()),
        );
        waiting = {
          names,
          settle(outcome) {
            clearTimeout(timer);
            waiting = undefined;
            if (outcome instanceof Error) reject(outcome);
            else resolve(outcome);
          },
        };
      });
    },
    destroy: () => end("The connection was closed", "CONNECTION_CLOSED"),
  };
}
