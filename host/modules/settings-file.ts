import type { SettingsFileModule } from "../../src/platform/settings-file";
import { saveToDownloads } from "./downloads";

/** Files that go to the downloads folder; the pickers belong to the page, where the user is. */
export const settingsFile = {
  async saveTextFile(text, fileName) {
    return { fileName: await saveToDownloads(text, fileName), savedToPublicDownloads: true };
  },
  async saveBytesFile(bytes, fileName) {
    return { fileName: await saveToDownloads(bytes, fileName), savedToPublicDownloads: true };
  },
} satisfies Omit<SettingsFileModule, "pickTextFile">;
