import { FILE_SAVE_CANCELLED, type SavedFile, SETTINGS_FILE_PICK_CANCELLED } from "../settings-file";

interface SaveFilePickerWindow {
  showSaveFilePicker?(options: { suggestedName: string }): Promise<FileSystemFileHandle>;
}

function cancelled(code: string, message: string): Error {
  return Object.assign(new Error(message), { code });
}

export function pickFile(cancelCode: string): Promise<File> {
  const input = document.createElement("input");
  input.type = "file";
  return new Promise((resolve, reject) => {
    input.onchange = () => input.files?.[0] && resolve(input.files[0]);
    input.oncancel = () => reject(cancelled(cancelCode, "No file was picked"));
    input.click();
  });
}

export async function pickTextFile(): Promise<string> {
  return (await pickFile(SETTINGS_FILE_PICK_CANCELLED)).text();
}

/**
 * Lets the user choose the place. Undefined when the browser refuses to ask, which it does when the last tap is some
 * seconds old, as after a long export: the file then belongs into the downloads folder rather than nowhere.
 */
export async function saveWithPicker(bytes: Uint8Array, suggestedName: string): Promise<SavedFile | undefined> {
  let handle: FileSystemFileHandle | undefined;
  try {
    handle = await (window as SaveFilePickerWindow).showSaveFilePicker?.({ suggestedName });
  } catch (error) {
    if ((error as Error).name === "AbortError") throw cancelled(FILE_SAVE_CANCELLED, "Saving was cancelled");
    if ((error as Error).name !== "SecurityError") throw error;
  }
  if (!handle) return undefined;
  const file = await handle.createWritable();
  try {
    await file.write(bytes as Uint8Array<ArrayBuffer>);
    await file.close();
  } catch (error) {
    // The former content of a replaced file stays.
    await file.abort().catch(() => undefined);
    throw error;
  }
  return { fileName: handle.name, savedToPublicDownloads: false };
}
