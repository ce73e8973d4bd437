import { base64ToBytes } from "../base/bytes";
import { nativeModule } from "../platform/platform";

let player: Promise<{ context: AudioContext; sample: AudioBuffer }> | undefined;

async function openPlayer(readSample: (fileName: string) => Promise<string>) {
  const context = new AudioContext();
  const bytes = base64ToBytes(await readSample("error.mp3"));
  return { context, sample: await context.decodeAudioData(bytes.buffer as ArrayBuffer) };
}

/** Tells a cashier who looks at the goods, not at the screen. Several in a row overlap. */
export async function playErrorSound(): Promise<void> {
  const samples = nativeModule("SampleAsset");
  if (!samples) return;
  try {
    player ??= openPlayer(samples.readAssetBase64);
    const { context, sample } = await player;
    // Browsers start it suspended until the page has been used.
    void context.resume();
    const source = context.createBufferSource();
    source.buffer = sample;
    source.connect(context.destination);
    source.start();
  } catch (error) {
    player = undefined;
    console.warn("[audio] playSample failed:", error);
  }
}
