import { readFileSync } from "node:fs";
import { mkdir, open, rm, writeFile } from "node:fs/promises";
import { homedir } from "node:os";
import { basename, join, parse } from "node:path";

const MAX_NAME_LENGTH = 120;
const RESERVED_ON_WINDOWS = /^(con|prn|aux|nul|com\d|lpt\d)$/i;

/** The folder that desktop and browser use: on Linux its name is translated and set by the user. */
export function findDownloadsFolder(): string {
  const home = homedir();
  if (process.env.XDG_DOWNLOAD_DIR) return process.env.XDG_DOWNLOAD_DIR;
  try {
    const config = join(process.env.XDG_CONFIG_HOME || join(home, ".config"), "user-dirs.dirs");
    const folder = /^XDG_DOWNLOAD_DIR="(.+)"$/m.exec(readFileSync(config, "utf8"))?.[1];
    if (folder) return folder.replace("$HOME", home);
  } catch {
    // Other systems and plain installations have no such file.
  }
  return join(home, "Downloads");
}

/** What the page asks for is a name, never a path. */
function toFileName(wanted: string): string {
  const lastPart = wanted.split(/[/\\]/).at(-1) ?? "";
  // biome-ignore lint/suspicious/noControlCharactersInRegex: exactly these must not reach a file name
  const cleaned = lastPart.replace(/[\u0000-\u001f\u007f<>:"|?*]/g, "_").replace(/^[\s.]+|[\s.]+$/g, "");
  const { name, ext } = parse(cleaned);
  const stem = name.slice(0, MAX_NAME_LENGTH) || "kolvani";
  return `${RESERVED_ON_WINDOWS.test(stem) ? `_${stem}` : stem}${ext.slice(0, 20)}`;
}

/** An empty file for the caller to fill. Never takes an existing one: a taken name gets a number. */
export async function reserveInDownloads(wantedName: string): Promise<string> {
  const folder = findDownloadsFolder();
  await mkdir(folder, { recursive: true });
  const wanted = toFileName(wantedName);
  const { name, ext } = parse(wanted);
  for (let number = 0; ; number++) {
    const path = join(folder, number === 0 ? wanted : `${name} (${number})${ext}`);
    try {
      await (await open(path, "wx", 0o600)).close();
      return path;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== "EEXIST") throw error;
    }
  }
}

/** Answers the name that was used. */
export async function saveToDownloads(content: string | Uint8Array, wantedName: string): Promise<string> {
  const path = await reserveInDownloads(wantedName);
  try {
    await writeFile(path, content);
    return basename(path);
  } catch (error) {
    // On a full disk: half a file would pass for a whole one.
    await rm(path, { force: true });
    throw error;
  }
}
