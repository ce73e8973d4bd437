/** Files that the user saves and picks. Cancelling rejects with the codes below. */

export const FILE_SAVE_CANCELLED = "FILE_SAVE_CANCELLED";
export const SETTINGS_FILE_PICK_CANCELLED = "SETTINGS_FILE_PICK_CANCELLED";

export interface SavedFile {
  fileName: string;
  savedToPublicDownloads: boolean;
}

export interface SettingsFileModule {
  saveTextFile(text: string, fileName: string, mimeType: string): Promise<SavedFile>;
  saveBytesFile(bytes: Uint8Array, fileName: string, mimeType: string, savePicker: boolean): Promise<SavedFile>;
  pickTextFile(): Promise<string>;
}
