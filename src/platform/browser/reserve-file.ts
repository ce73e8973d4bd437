import { createCodedError } from "../channel/codec";
import { makeFiller, RESERVE_BYTES, TRIAL_BYTES } from "../channel/reserve";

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

  const giveUpReserve = () => file.truncate(0);

  return {
    makeReserve() {
      if (file.getSize() === RESERVE_BYTES) return;
      giveUpReserve();
      if (append(makeFiller(RESERVE_BYTES))) return;
      giveUpReserve();
      throw createCodedError({ name: "Error", code: "ENOSPC", message: "No room for the reserve" });
    },
    giveUpReserve,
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
