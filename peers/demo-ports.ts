import { giveUpPort, keepPort } from "./listen";

/** The demo's services lie on these, or a multiple of the step higher where another program or demo has one of them. */
const FIRST_PORT = 47801;
const LAST_PORT = 47816;
const STEP = 100;
const MOST_STEPS = 10;

/** By how much the demo's ports are higher than usual. They are kept for its services. */
export async function findPortShift(): Promise<number> {
  const ports = Array.from({ length: LAST_PORT - FIRST_PORT + 1 }, (_, index) => FIRST_PORT + index);
  for (let shift = 0; shift < MOST_STEPS * STEP; shift += STEP) {
    const free = await Promise.all(ports.map((port) => keepPort(port + shift)));
    if (free.every(Boolean)) return shift;
    for (const port of ports) giveUpPort(port + shift);
  }
  throw new Error(`Ports ab ${FIRST_PORT} sind belegt`);
}

/** Where the service of a stored port lies now; one that isn't the demo's stays. */
export function movePort(port: string | number, shift: number): number {
  const place = Number(port) - FIRST_PORT;
  return place >= 0 && place < MOST_STEPS * STEP ? FIRST_PORT + (place % STEP) + shift : Number(port);
}
