import { readFileSync } from "node:fs";
import { join } from "node:path";
import { PICTURE_FOLDER } from "./catalog";

// Both this file and its build lie two levels below the project.
const FOLDER = join(import.meta.dirname, "..", "..", PICTURE_FOLDER);

export function readPicture(imghash: string): Buffer | undefined {
  if (!/^[0-9a-f]+$/.test(imghash)) return undefined;
  try {
    return readFileSync(join(FOLDER, `${imghash}.webp`));
  } catch {
    return undefined;
  }
}
