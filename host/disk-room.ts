import { statfs } from "node:fs/promises";
import { assertRoomFor } from "../src/platform/disk-room";

export async function measureFreeBytes(folder: string): Promise<number> {
  const { bavail, bsize } = await statfs(folder);
  return bavail * bsize;
}

/** To be asked before each large write: a disk that is full for a moment only refuses a sale as well. */
export async function requireRoomFor(bytes: number, folder: string): Promise<void> {
  assertRoomFor(bytes, await measureFreeBytes(folder));
}
