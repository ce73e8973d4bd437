import { createCodedError } from "../channel/codec";
import { makeFiller, RESERVE_BYTES, sizeWithoutPart, TRIAL_BYTES } from "../channel/reserve";

/** Only workers have it, and TypeScript's types of a page don't know it. */
interface AccessHandle {
  getSize(): number;
  truncate(size: number): void;
  write(bytes: Uint8Array<ArrayBuffer>, options: { at: number }): number;
}

/** Lies beside the folder of the databases, whose files are all SQLite's. */
export async function openReserveFile() {
  const folder = await navigator.storage.getDirectory();
  const handle = await folder.getFileHandle("reserve", { create: true });
  const file = await (
    handle as unknown as { createSyncAccessHandle(): Promise<AccessHandle> }
  ).createSyncAccessHandle();

  /** False: there was no room for all of it. The browser tells so in two ways. */
  function append(bytes: Uint8Array<ArrayBuffer>): boolean {
    try {
      return file.write(bytes, { at: file.getSize() }) === bytes.length;
    } catch {
      return false;
    }
  }

  return {
    makeReserve() {
      const size = file.getSize();
      if (size >= RESERVE_BYTES || append(makeFiller(RESERVE_BYTES - size))) return;
      file.truncate(size);
      throw createCodedError({ name: "Error", code: "ENOSPC", message: "No room for the reserve" });
    },
    giveUpReserve: () => file.truncate(sizeWithoutPart(file.getSize())),
    /** The browser's files know only one kind of failure, and its own figure tells of free room where there is none. */
    isDiskFull(error: unknown): boolean {
      if (!String((error as { code?: unknown }).code).startsWith("SQLITE_IOERR")) return false;
      const size = file.getSize();
      const hasRoom = append(makeFiller(TRIAL_BYTES));
      file.truncate(size);
      return !hasRoom;
    },
  };
}
