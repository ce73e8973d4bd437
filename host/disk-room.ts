import { statfs } from "node:fs/promises";
import { createNoRoomError, ROOM_TO_SELL_BYTES } from "../src/platform/disk-room";

export async function measureFreeBytes(folder: string): Promise<number> {
  const { bavail, bsize } = await statfs(folder);
  return bavail * bsize;
}

/** To be asked before each large write: a disk that is full for a moment only refuses a sale as well. */
export async function requireRoomFor(bytes: number, folder: string): Promise<void> {
  const freeBytes = await measureFreeBytes(folder);
  if (freeBytes < bytes + ROOM_TO_SELL_BYTES) throw createNoRoomError(freeBytes);
}
