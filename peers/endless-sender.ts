import type { Socket } from "node:net";
import type { Writable } from "node:stream";
import { type OneClientPort, openOneClientPort } from "./one-client-port";

const PIECE_BYTES = 64 * 1024;

/** Writes the text over and over, as fast as the other side takes it, until that one hangs up. */
export function sendWithoutEnd(target: Writable, text: string | Buffer): void {
  const piece = Buffer.concat(Array(Math.ceil(PIECE_BYTES / text.length)).fill(Buffer.from(text)));
  const send = () => {
    while (!target.destroyed && target.write(piece));
  };
  target.on("drain", send);
  target.on("error", () => {});
  send();
}

/** Writes one byte after the other, so that the line never falls silent. */
export function dripWithoutEnd(target: Writable, pauseMs = 20): void {
  const timer = setInterval(() => target.write("x"), pauseMs);
  target.on("error", () => {});
  target.on("close", () => clearInterval(timer));
}

/** Stands where a printer should: a broken one, or another service altogether. */
export function openEndlessPort(text: string | Buffer, port = 0): Promise<OneClientPort> {
  return openOneClientPort(port, (client: Socket) => {
    client.resume();
    sendWithoutEnd(client, text);
  });
}
