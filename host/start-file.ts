import { mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";

const pathIn = (folder: string) => join(folder, "start.html");

/** Leads a browser on to the address, which must not stand on the command line. */
export function writeStartFile(folder: string, address: string): string {
  const path = pathIn(folder);
  if (readStartFile(folder) === address) return path;
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  rmSync(path, { force: true });
  const page = `<!doctype html><title>Kolvani</title><script>location.replace(${JSON.stringify(address)})</script>`;
  writeFileSync(path, page, { mode: 0o600, flag: "wx" });
  return path;
}

/** The address of the till that runs on the folder. Undefined while it is still starting. */
export function readStartFile(folder: string): string | undefined {
  try {
    return /"(http:[^"]+)"/.exec(readFileSync(pathIn(folder), "utf8"))?.[1];
  } catch {
    return undefined;
  }
}

/** For a till that ended: anybody on this device can have taken its address since. */
export const removeStartFile = (folder: string) => rmSync(pathIn(folder), { force: true });
