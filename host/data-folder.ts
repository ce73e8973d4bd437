import { chmodSync, mkdirSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import Database from "better-sqlite3";

/** Long enough for a till that is just closing. */
const LOCK_WAIT_MS = 2_000;

export function defaultDataFolder(): string {
  const home = homedir();
  if (process.platform === "win32") return join(process.env.LOCALAPPDATA ?? join(home, "AppData", "Local"), "Kolvani");
  if (process.platform === "darwin") return join(home, "Library", "Application Support", "Kolvani");
  return join(process.env.XDG_DATA_HOME || join(home, ".local", "share"), "kolvani");
}

/** Another till runs on the folder. */
export class FolderTakenError extends Error {
  override name = "FolderTakenError";
}

/**
 * Takes the folder for this process, so that a second start says so at once instead of opening a useless window.
 * The system frees SQLite's file lock however a process ends; a file with a process number would outlive a power cut.
 * The caller keeps the lock: collected as garbage, it would be freed.
 */
export function takeDataFolder(folder: string): Database.Database {
  try {
    // A folder that was there already is somebody's: its mode stays. The files are the owner's alone in any case.
    if (mkdirSync(folder, { recursive: true, mode: 0o700 })) chmodSync(folder, 0o700);
    const lock = new Database(join(folder, "start.lock"), { timeout: LOCK_WAIT_MS });
    // Its journal would need room, and on a full disk the page is to tell what's wrong.
    lock.pragma("journal_mode = MEMORY");
    lock.exec("BEGIN EXCLUSIVE");
    return lock;
  } catch (error) {
    const { code, message } = error as { code?: string; message: string };
    if (code === "SQLITE_BUSY") throw new FolderTakenError(`Kolvani läuft schon mit dem Datenordner ${folder}.`);
    throw new Error(`Der Datenordner ${folder} lässt sich nicht benutzen: ${message}`);
  }
}
