/*
 * Checks which error code comes back through a whole session when opening the database throws a
 * given SQLite code. The reserve functions work on a real temporary folder, so a trial write there
 * decides between the thrown code and SQLITE_FULL. Without /dev/full the test is skipped.
 */
import { existsSync, mkdtempSync, readdirSync, rmSync, symlinkSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { createCodedError, decodeResults, encodeRequest } from "../../src/platform/channel/codec";
import { createDatabaseSession } from "../../src/platform/channel/session";
import { giveUpReserve, isDiskFull, makeReserve } from "./reserve";

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "kolvani-"));
});
afterEach(() => rmSync(folder, { recursive: true }));

test.skipIf(!existsSync("/dev/full"))("a failed write is named a full disk only where a trial finds no room", () => {
  const writeWith = (code: string) => {
    const session = createDatabaseSession(
      () => {
        throw createCodedError({ name: "SqliteError", code, message: "disk I/O error" });
      },
      {
        copyFile: (name) => [name],
        setFileAside: (name) => [name],
        makeReserve: () => makeReserve(folder),
        giveUpReserve: () => giveUpReserve(folder),
        isDiskFull: (error) => isDiskFull(folder, error),
      },
    );
    try {
      return decodeResults(session.answer(encodeRequest({ action: "run", database: "test.db", commands: [] })));
    } catch (error) {
      return (error as { code?: string }).code;
    }
  };
  expect(writeWith("SQLITE_IOERR_WRITE")).toBe("SQLITE_IOERR_WRITE");
  // A write through this link fails with ENOSPC, so hasRoom answers false although the real disk
  // has room.
  const refuseTrial = () => symlinkSync("/dev/full", join(folder, "orvane.trial"));
  refuseTrial();
  expect(writeWith("SQLITE_IOERR_WRITE")).toBe("SQLITE_FULL");
  expect(readdirSync(folder)).toEqual([]);
  // The trial before removed its link, hence a new one. SQLITE_CORRUPT doesn't begin with
  // SQLITE_IOERR, so isDiskFull answers false without any trial.
  refuseTrial();
  expect(writeWith("SQLITE_CORRUPT")).toBe("SQLITE_CORRUPT");
});
