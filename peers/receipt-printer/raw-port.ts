/*
 * Feeds a print unit from a byte stream. Each chunk passes the realtime scanner first, whose
 * commands are answered at once, and then joins a buffer that one worker empties command by
 * command. While the unit is offline the buffer keeps its content, and a status change starts the
 * worker again.
 */
import { setTimeout as sleep } from "node:timers/promises";
import { type OneClientPort, openOneClientPort } from "../one-client-port";
import { createRealtimeScanner, readCommand } from "./commands";
import type { PrintUnit } from "./print-unit";

const BUFFER_BYTES = 16 * 1024;

export interface RawPort extends OneClientPort {
  /** What a till sent and a printer can't understand. */
  errors: string[];
}

/** The port for ESC/POS. */
export async function openRawPort(unit: PrintUnit, port = 0): Promise<RawPort> {
  const errors: string[] = [];
  /** Outlives the connection that brought it, like the real one. */
  let buffer: Buffer = Buffer.alloc(0);
  let isWorking = false;

  const send = (bytes: Buffer | undefined) => {
    if (bytes && !unit.condition.isSilent) server.client()?.write(bytes);
  };

  async function work(): Promise<void> {
    // The worker pauses in its sleeps, and a second one started by a chunk or a status change
    // would overtake the waiting command.
    if (isWorking) return;
    isWorking = true;
    try {
      while (!unit.isOffline()) {
        const command = readCommand(buffer);
        if (!command) break;
        // Cut off before any sleep, because chunks that arrive meanwhile are appended to this same
        // variable.
        buffer = buffer.subarray(command.bytes.length);
        if (command.name === "1d2848") await sleep(unit.condition.printMs);
        if (command.name === "1d49") {
          if (unit.condition.namingMs === null) continue;
          await sleep(unit.condition.namingMs);
        }
        send(unit.execute(command));
      }
    } catch (error) {
      errors.push((error as Error).message);
      buffer = Buffer.alloc(0);
      server.client()?.destroy();
    }
    isWorking = false;
    if (!unit.isOffline()) server.client()?.resume();
  }

  const server = await openOneClientPort(port, (client) => {
    const scan = createRealtimeScanner((bytes) => send(unit.executeAtOnce(bytes)));
    client.on("data", (chunk: Buffer) => {
      scan(chunk);
      buffer = Buffer.concat([buffer, chunk]);
      // Stops reading at 16,384 waiting bytes; the worker resumes the client once the unit is
      // online.
      if (unit.isOffline() && buffer.length >= BUFFER_BYTES) client.pause();
      void work();
    });
  });
  unit.onStatusChange.add(() => {
    if (unit.isTellingStatus) send(unit.describeStatus());
    void work();
  });
  return { ...server, errors };
}
