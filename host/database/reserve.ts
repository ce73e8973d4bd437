import { statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { fillReserve, RESERVE_BYTES } from "../../src/platform/channel/reserve";

const toPath = (folder: string) => join(folder, "orvane.reserve");
const OWNER_ONLY = { mode: 0o600 };

export function makeReserve(folder: string): void {
  if (statSync(toPath(folder), { throwIfNoEntry: false })?.size === RESERVE_BYTES) return;
  try {
    writeFileSync(toPath(folder), fillReserve(), OWNER_ONLY);
  } catch (error) {
    giveUpReserve(folder);
    throw error;
  }
}

/** Emptied and not deleted: some file systems free the room of a deleted file only later. */
export function giveUpReserve(folder: string): void {
  writeFileSync(toPath(folder), "", OWNER_ONLY);
}
