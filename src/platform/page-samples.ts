import errorSound from "../assets/error.mp3?inline";
import type { SampleAssetModule } from "./sample-asset";

/** As data URLs: the page then needs no request when the sound is due. */
const SAMPLES: Record<string, string | undefined> = { "error.mp3": errorSound };

/** In the page itself, so that every build has them. */
export const pageSamples = {
  async readAssetBase64(fileName) {
    const dataUrl = SAMPLES[fileName];
    if (!dataUrl) throw new Error(`No sound named ${fileName}`);
    return dataUrl.slice(dataUrl.indexOf(",") + 1);
  },
} satisfies SampleAssetModule;
