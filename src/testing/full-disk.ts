import { vi } from "vitest";
import { getPlatform } from "../platform/platform";
import { storeSurely } from "../storage/reserve";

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
