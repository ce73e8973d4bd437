/** Sounds that ship with the app. */
export interface SampleAssetModule {
  readAssetBase64(fileName: string): Promise<string>;
}
