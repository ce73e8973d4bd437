import { appendFileSync, rmSync, statSync, truncateSync, writeFileSync } from "node:fs";
import { constants } from "node:os";
import { join } from "node:path";
import { makeFiller, RESERVE_BYTES, sizeWithoutPart, TRIAL_BYTES } from "../../src/platform/channel/reserve";

const toPath = (folder: string) => join(folder, "orvane.reserve");
const OWNER_ONLY = { mode: 0o600 };

export function makeReserve(folder: string): void {
  const size = measureReserve(folder);
  if (size >= RESERVE_BYTES) return;
  try {
    appendFileSync(toPath(folder), makeFiller(RESERVE_BYTES - size), OWNER_ONLY);
  } catch (error) {
    if (measureReserve(folder) > size) truncateSync(toPath(folder), size);
    throw error;
  }
}

/** Cut and not deleted: some file systems free the room of a deleted file only later. */
export function giveUpReserve(folder: string): void {
  const size = measureReserve(folder);
  if (size > 0) truncateSync(toPath(folder), sizeWithoutPart(size));
}

const measureReserve = (folder: string) => statSync(toPath(folder), { throwIfNoEntry: false })?.size ?? 0;

/** Whether this failure came of it. SQLite knows no quotas, and Node has no name for one that is used up. */
export function isDiskFull(folder: string, error: unknown): boolean {
  const { code, errno } = error as NodeJS.ErrnoException;
  return errno === -constants.errno.EDQUOT || (String(code).startsWith("SQLITE_IOERR") && !hasRoom(folder));
}

function hasRoom(folder: string): boolean {
  const path = join(folder, "orvane.trial");
  try {
    writeFileSync(path, makeFiller(TRIAL_BYTES), OWNER_ONLY);
    return true;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code !== "ENOSPC" && !isDiskFull(folder, error);
  } finally {
    removeTrial(path);
  }
}

function removeTrial(path: string): void {
  try {
    rmSync(path, { force: true });
  } catch {
    // A virus scanner may hold it: the next trial writes over it.
  }
}
