/** A PC has no share sheet: sharing saves picture and text where the user finds them and says where. */
export interface SharedImage {
  savedAs?: string[];
}

export interface ShareImageModule {
  sharePngBase64(pngBase64: string, text: string, fileName: string): Promise<SharedImage>;
}
