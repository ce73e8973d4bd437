import { nativeModule } from "./platform";

const PNG_DATA_URL = /^data:image\/png;base64,(.+)$/i;

export const canSharePictures = (): boolean => nativeModule("ShareImage") !== undefined;

/** Answers where picture and text were saved, if the device saves them. Null: it can't share. */
export async function sharePng(dataUrl: string, text: string, fileName: string): Promise<readonly string[] | null> {
  const module = nativeModule("ShareImage");
  const pngBase64 = PNG_DATA_URL.exec(dataUrl)?.[1];
  if (!module || !pngBase64) return null;
  return (await module.sharePngBase64(pngBase64, text, fileName))?.savedAs ?? [];
}
