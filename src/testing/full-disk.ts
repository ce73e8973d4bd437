import { vi } from "vitest";
import { getPlatform } from "../platform/platform";
import { getDatabase } from "../storage/database";
import { requireReserve, storeSurely } from "../storage/reserve";

/** The reserve is given up, and there is no room for another one until the answer is called or all mocks are restored. */
export function spendReserve(): () => void {
  const fail = () => {
    throw Object.assign(new Error("no space left on device"), { code: "ENOSPC" });
  };
  const making = vi.spyOn(getPlatform().sqlite, "makeReserve").mockImplementation(fail);
  try {
    storeSurely(fail);
  } catch {
    // It fails the second time, too.
  }
  return () => making.mockRestore();
}

/** The database takes no changes until the answer is called. */
export function refuseWrites(code: string): () => void {
  const database = getDatabase();
  const { execute } = database;
  const writing = vi.spyOn(database, "execute").mockImplementation((sql, params) => {
    if (/^\s*(UPDATE|INSERT)/.test(sql)) throw Object.assign(new Error("not written"), { code });
    return execute.call(database, sql, params);
  });
  return () => writing.mockRestore();
}

/** There is no room but the reserve's. */
export function fillDisk(): void {
  requireReserve();
  const makeRoom = refuseWrites("SQLITE_FULL");
  const givingUp = vi.spyOn(getPlatform().sqlite, "giveUpReserve").mockImplementation(() => {
    makeRoom();
    givingUp.mockRestore();
  });
}
