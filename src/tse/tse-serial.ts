import { bytesToHex } from "@noble/hashes/utils.js";
import type { ReceiptTseStart } from "../sales/types";
import { getTseSettings } from "../storage/settings/tse";
import { getAggregateStatus, onStatusChange, publishTseSnapshot } from "./status";
import { decodeStrictBase64 } from "./strict-base64";

/** A TSE's serial number is the SHA-256 of its public key. */
const SERIAL_BYTES = 32;
const FIRST_POLL_LIMIT_MS = 30_000;

/** Services write it in hexadecimal or Base64; empty for anything else, which says nothing about the TSE. */
function normalizeSerial(serial: string): string {
  const text = serial.trim();
  if (/^[0-9a-f]{64}$/i.test(text)) return text.toLowerCase();
  const bytes = decodeStrictBase64(text);
  return bytes.length === SERIAL_BYTES ? bytesToHex(bytes) : "";
}

const presentSerial = () => normalizeSerial(getAggregateStatus().serial);

export function isPresentTse({ serialNumber }: Pick<ReceiptTseStart, "serialNumber">): boolean {
  const serial = normalizeSerial(serialNumber);
  return serial !== "" && serial === presentSerial();
}

/** Every TSE counts from 1 and keeps its clients apart, so the same number there is a transaction of another sale. */
export function isStartedElsewhere(start: ReceiptTseStart | null): boolean {
  if (!start) return false;
  const isOtherClient = Boolean(start.clientId) && start.clientId !== getTseSettings().cashRegisterId.trim();
  const serials = [normalizeSerial(start.serialNumber), presentSerial()];
  return isOtherClient || (serials.every(Boolean) && serials[0] !== serials[1]);
}

/** A start tells of a new TSE before the next poll does. What is known of the old one is not true of it. */
export function noteSerialOfStart(serialNumber: string): void {
  const serial = normalizeSerial(serialNumber);
  if (!serial || serial === presentSerial()) return;
  publishTseSnapshot({
    serial: serialNumber.trim(),
    serialBase64: null,
    publicKey: null,
    leafCertificate: null,
    algorithm: null,
    timeFormat: null,
    signingTimeFormat: null,
  });
}

function isPresentSerialUnknown(): boolean {
  const { serial, lastOkAt } = getAggregateStatus();
  return !serial && !lastOkAt;
}

/** After a change of settings the till may have another TSE: which one it is, the first good poll tells. */
export function needsPresentSerial(start: ReceiptTseStart | null): boolean {
  return normalizeSerial(start?.serialNumber ?? "") !== "" && isPresentSerialUnknown();
}

export async function waitForPresentSerial(): Promise<void> {
  const isPolling = () => isPresentSerialUnknown() && !getAggregateStatus().lastError;
  if (isPolling()) {
    await new Promise<void>((resolve) => {
      const timer = setTimeout(end, FIRST_POLL_LIMIT_MS);
      const unsubscribe = onStatusChange(() => isPolling() || end());
      function end() {
        clearTimeout(timer);
        unsubscribe();
        resolve();
      }
    });
  }
  if (isPresentSerialUnknown()) throw new Error("The TSE has not told its serial number yet");
}
