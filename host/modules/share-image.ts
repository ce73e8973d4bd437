/*
 * Saves a picture to the downloads folder, along with its text if there is one, and returns the
 * full paths; the text file takes the picture's saved name with .txt.
 */
import { join, parse } from "node:path";
import type { ShareImageModule } from "../../src/platform/share-image";
import { findDownloadsFolder, saveToDownloads } from "./downloads";

export const shareImage = {
  async sharePngBase64(pngBase64, text, fileName) {
    const picture = await saveToDownloads(Buffer.from(pngBase64, "base64"), fileName);
    const names = text ? [picture, await saveToDownloads(text, `${parse(picture).name}.txt`)] : [picture];
    return { savedAs: names.map((name) => join(findDownloadsFolder(), name)) };
  },
} satisfies ShareImageModule;
