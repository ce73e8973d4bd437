import { nativeModule } from "./platform";

/** For the receipts of some days: backups and copies leave that much free, or nobody can sell on a disk that they filled. */
export const ROOM_TO_SELL_BYTES = 50_000_000;

/** Where the till's data lie; infinite where nobody can tell. */
export async function measureFreeBytes(): Promise<number> {
  const module = nativeModule("StoredUpload");
  if (module) return module.measureFreeBytes();
  const { quota = Number.POSITIVE_INFINITY, usage = 0 } = (await globalThis.navigator?.storage?.estimate?.()) ?? {};
  return quota - usage;
}

/** For the growth that a write brings. */
export function assertRoomFor(bytes: number, freeBytes: number): void {
  if (freeBytes < bytes + ROOM_TO_SELL_BYTES) throw createNoRoomError(freeBytes);
}

/** The code is the file system's own, by which people are told to free some space. */
export function createNoRoomError(freeBytes: number): Error {
  const megabytes = Math.floor(freeBytes / 1e6);
  return Object.assign(new Error(`Only ${megabytes} MB are free, which receipts need`), { code: "ENOSPC" });
}
