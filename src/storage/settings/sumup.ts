import { getDeployment } from "../../platform/deployment";
import { getSetting, SUMUP_KEYS, saveSettings } from "../settings-store";
import { type Given, isBlank } from "./values";

export const SUMUP_CARD_VARIANTS = ["solo", "lite"] as const;
export type SumUpCardVariant = (typeof SUMUP_CARD_VARIANTS)[number];
/** What the form preselects; without a stored variant there are no card payments. */
export const DEFAULT_SUMUP_CARD_VARIANT: SumUpCardVariant = "solo";

const LITE_ALIASES = ["lite/air", "liteair", "air"];

export interface SumUpSettings {
  merchantCode: string;
  apiKey: string;
  /** Identifies this application to the card service; comes with the deployment and is never stored. */
  affiliateKey: string;
  webhook: string;
  iotEndpoint: string;
  iotCert: string;
  iotKey: string;
  iotCa: string;
  cardVariant: SumUpCardVariant | null;
}

export function getSumUpSettings(): SumUpSettings {
  return {
    merchantCode: getSetting(SUMUP_KEYS.merchantCode),
    apiKey: getSetting(SUMUP_KEYS.apiKey),
    affiliateKey: getDeployment().sumUpAffiliateKey.trim(),
    webhook: getSetting(SUMUP_KEYS.webhook),
    iotEndpoint: getSetting(SUMUP_KEYS.iotEndpoint),
    iotCert: getSetting(SUMUP_KEYS.iotCert),
    iotKey: getSetting(SUMUP_KEYS.iotKey),
    iotCa: getSetting(SUMUP_KEYS.iotCa),
    cardVariant: getSumUpCardVariant(),
  };
}

/** Merchant code and API key are always written; of the other fields only the given ones. */
export function saveSumUpSettings(fields: Given<Omit<SumUpSettings, "affiliateKey" | "cardVariant">>): void {
  saveSettings("sumup", [
    [SUMUP_KEYS.merchantCode, fields.merchantCode ?? ""],
    [SUMUP_KEYS.apiKey, fields.apiKey ?? ""],
    [SUMUP_KEYS.affiliateKey, ""],
    [SUMUP_KEYS.webhook, fields.webhook],
    [SUMUP_KEYS.iotEndpoint, fields.iotEndpoint],
    [SUMUP_KEYS.iotCert, fields.iotCert],
    [SUMUP_KEYS.iotKey, fields.iotKey],
    [SUMUP_KEYS.iotCa, fields.iotCa],
  ]);
}

/** Disconnects: variant and reader are forgotten, the credentials stay for the way back. */
export function clearSumUpSettings(): void {
  saveSettings("sumup", [
    [SUMUP_KEYS.cardVariant, ""],
    [SUMUP_KEYS.readerId, ""],
  ]);
}

export function getSumUpCardVariant(): SumUpCardVariant | null {
  return normalizeCardVariant(getSetting(SUMUP_KEYS.cardVariant));
}

export function setSumUpCardVariant(variant: string | null): void {
  saveSettings("sumup", [[SUMUP_KEYS.cardVariant, normalizeCardVariant(variant) ?? ""]]);
}

export function isSumUpSoloVariant(): boolean {
  return getSumUpCardVariant() === "solo";
}

export function isSumUpLiteVariant(): boolean {
  return getSumUpCardVariant() === "lite";
}

export function isSumUpConfigured(sumup: Pick<SumUpSettings, "cardVariant"> = getSumUpSettings()): boolean {
  return normalizeCardVariant(sumup.cardVariant) !== null;
}

/** Whether the channel for the card service's events is set up. */
export function isSumUpIotConfigured(sumup: SumUpSettings = getSumUpSettings()): boolean {
  return ![sumup.iotEndpoint, sumup.iotCert, sumup.iotKey, sumup.iotCa].some(isBlank);
}

export function getSumUpReaderId(): string {
  return getSetting(SUMUP_KEYS.readerId);
}

export function setSumUpReaderId(readerId: string | null): void {
  saveSettings("sumup", [[SUMUP_KEYS.readerId, readerId ?? ""]]);
}

function normalizeCardVariant(value: string | null | undefined): SumUpCardVariant | null {
  const variant = (value ?? "").trim().toLowerCase();
  if (LITE_ALIASES.includes(variant)) return "lite";
  return SUMUP_CARD_VARIANTS.find((known) => known === variant) ?? null;
}
