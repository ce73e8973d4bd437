/*
 * Reads QR codes from the live camera or from a file that the user picks. Both ways hand their
 * picture to the same reader, which shrinks it and passes the pixels to jsQR. Scanning opens the
 * camera first, then a modal view over the page, and looks at the video again and again until a
 * code turns up or the dialog is closed. Failures raised here carry a code by which callers tell
 * them apart.
 */
import "./qr-code-scan.css";
import { addBackHandler } from "../back-button";
import type { QrCodeScanError, QrCodeScanModule, ScanTexts } from "../qr-code-scan";
import { pickFile } from "./file-pickers";

/** A photo has more pixels than finding a code needs. */
const MAX_SIDE = 1600;
const LOOK_PAUSE_MS = 100;

const fail = (code: QrCodeScanError, message: string) => Object.assign(new Error(message), { code });

/** Null: no code in sight. */
async function readCode(source: HTMLVideoElement | ImageBitmap, width: number, height: number): Promise<string | null> {
  const { default: jsQR } = await import("jsqr");
  // Never enlarges: 1920 by 1080 gives 1600 / 1920 and so a canvas of 1600 by 900, while 800 by
  // 600 keeps its size.
  const scale = Math.min(1, MAX_SIDE / Math.max(width, height));
  const canvas = new OffscreenCanvas(Math.round(width * scale), Math.round(height * scale));
  const context = canvas.getContext("2d")!;
  context.drawImage(source, 0, 0, canvas.width, canvas.height);
  const { data } = context.getImageData(0, 0, canvas.width, canvas.height);
  // A code with empty text counts as none, so callers need only one check.
  return jsQR(data, canvas.width, canvas.height)?.data || null;
}

async function openCamera(): Promise<MediaStream> {
  try {
    return await navigator.mediaDevices.getUserMedia({
      // A code full of settings has small modules.
      video: { facingMode: "environment", width: { ideal: 1920 }, height: { ideal: 1080 } },
    });
  } catch (error) {
    const { name, message } = error as Error;
    throw fail(name === "NotAllowedError" ? "QR_SCAN_REFUSED" : "QR_SCAN_UNAVAILABLE", message);
  }
}

/** Above everything else on the page, the till's own dialogs included. */
function openView(stream: MediaStream, texts: ScanTexts) {
  const dialog = document.createElement("dialog");
  dialog.className = "camera-view";
  const video = Object.assign(document.createElement("video"), { srcObject: stream, muted: true, playsInline: true });
  const hint = Object.assign(document.createElement("p"), { textContent: texts.hint });
  const cancel = Object.assign(document.createElement("button"), { textContent: texts.cancel, type: "button" });
  dialog.ariaLabel = texts.hint;
  cancel.onclick = () => dialog.close();
  dialog.append(video, hint, cancel);
  document.body.append(dialog);
  dialog.showModal();
  return { dialog, video };
}

async function scan(texts: ScanTexts): Promise<string> {
  const stream = await openCamera();
  const { dialog, video } = openView(stream, texts);
  const removeBackHandler = addBackHandler(() => {
    dialog.close();
    return true;
  });
  try {
    await video.play();
    // The dialog's open state is the one stop signal: the button, the back handler and the
    // browser's Escape key just close it, and the loop notices after the current look and pause.
    while (dialog.open) {
      const text = await readCode(video, video.videoWidth, video.videoHeight);
      if (text) return text;
      await new Promise((resolve) => setTimeout(resolve, LOOK_PAUSE_MS));
    }
    throw fail("QR_SCAN_CANCELLED", "Scanning was cancelled");
  } finally {
    // Also runs when playback fails: tracks left running would keep the camera on.
    removeBackHandler();
    for (const track of stream.getTracks()) track.stop();
    dialog.remove();
  }
}

export const qrCodeScan: QrCodeScanModule = {
  scan,
  async pickFile() {
    const file = await pickFile("QR_FILE_CANCELLED");
    if (!file.type.startsWith("image/")) return file.text();
    // Null for a picture that the browser can't read.
    const picture = await createImageBitmap(file).catch(() => null);
    const text = picture && (await readCode(picture, picture.width, picture.height));
    picture?.close();
    // An unreadable picture and one without a code both end here.
    if (!text) throw fail("QR_FILE_NO_QR", "There is no QR code in the picture");
    return text;
  },
};
