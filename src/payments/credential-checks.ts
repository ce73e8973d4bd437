import { isWholePem } from "../base/pem";
import { toText, trimmedText } from "../base/values";
import { t } from "../i18n";
import type { SumUpReader } from "./readers";

const API_KEY_PREFIX = "sup_sk_";

export const isValidMerchantCode = (value: unknown): boolean => /^[a-z0-9]{8}$/i.test(trimmedText(value));
export const isValidPairingCode = (value: unknown): boolean => /^[a-z0-9]{8,9}$/i.test(trimmedText(value));

/** Blank is no mistake in the checks from here on; what is required, the form decides. */
export function isValidSumUpApiKey(value: unknown): boolean {
  const key = trimmedText(value);
  return key === "" || key.startsWith(API_KEY_PREFIX);
}

export function isValidSumUpWebhook(value: unknown): boolean {
  const url = trimmedText(value);
  return url === "" || (URL.canParse(url) && new URL(url).protocol === "https:");
}

export function isValidSumUpIotEndpoint(value: unknown): boolean {
  const host = trimmedText(value);
  return host === "" || /^[a-z0-9.-]+\.iot\.[a-z0-9-]+\.amazonaws\.com$/i.test(host);
}

/** Finds the right kind of text in the wrong field; whether it works, the broker tells. */
export function isValidSumUpIotPem(value: unknown, kind: "key" | "cert" | "ca"): boolean {
  const text = trimmedText(value);
  if (text === "") return true;
  const marks = kind === "key" ? ["BEGIN", "PRIVATE KEY", "END"] : ["BEGIN CERTIFICATE", "END CERTIFICATE"];
  return marks.every((mark) => text.includes(mark)) && isWholePem(text);
}

export interface IotTexts {
  iotEndpoint: string;
  iotCert: string;
  iotKey: string;
  iotCa: string;
}

/** All four or none. */
export function validateSumUpIotFields({ iotEndpoint, iotCert, iotKey, iotCa }: IotTexts) {
  const isUnused = [iotEndpoint, iotCert, iotKey, iotCa].every((text) => !text.trim());
  const isGiven = (text: string, isValid: boolean) => isUnused || (text.trim() !== "" && isValid);
  const checked = {
    endpointOk: isGiven(iotEndpoint, isValidSumUpIotEndpoint(iotEndpoint)),
    certOk: isGiven(iotCert, isValidSumUpIotPem(iotCert, "cert")),
    keyOk: isGiven(iotKey, isValidSumUpIotPem(iotKey, "key")),
    caOk: isGiven(iotCa, isValidSumUpIotPem(iotCa, "ca")),
  };
  return { ...checked, ok: Object.values(checked).every(Boolean) };
}

/** As long as the key, so that a cut one shows. */
export function maskApiKey(value: unknown): string {
  const key = trimmedText(value);
  if (!key) return t("common.none", "None");
  if (key.length <= 12) return "•".repeat(key.length);
  return key.slice(0, 8) + "•".repeat(key.length - 12) + key.slice(-4);
}

export function formatReaderDevice({ device }: SumUpReader): string {
  return [device?.model, device?.identifier].map(toText).filter(Boolean).join(" · ") || t("common.none", "None");
}

/** Within a sentence, in the user's language where the state is a known one. */
export const describePairing = (status: string): string => t(`sumup.pairingStatus.${status.toLowerCase()}`, status);

export function formatReaderStatus(status: unknown): string {
  const name = trimmedText(status);
  const text = name && describePairing(name);
  return text.charAt(0).toUpperCase() + text.slice(1) || t("common.none", "None");
}
