/*
 * Holds a transferred setting to the rules that its form applies, before anything is stored. A
 * table maps a settings key to a test and the message for its failure, and one function walks the
 * settings and words the first failure. The import dialog calls it for each choice of groups, and
 * the import itself calls it again right before writing.
 */
import { parseJson } from "../../base/values";
import { t } from "../../i18n";
import { buildLanguageExport, buildThemeExport, parseLanguageExport, parseThemeExport } from "../../i18n/custom-files";
import { isValidMerchantCode, isValidSumUpApiKey } from "../../payments/credential-checks";
import { isCurrencyCode } from "../../storage/settings/base-info";
import { isBlank } from "../../storage/settings/values";
import {
  BASE_INFO_KEYS,
  CUSTOM_LANGUAGE_KEY,
  CUSTOM_THEME_KEY,
  EMAIL_KEYS,
  SUMUP_KEYS,
  SYNC_KEYS,
  TSE_KEYS,
} from "../../storage/settings-store";
import { isAcceptableCertificate } from "../../sync/pairing";
import { isValidHost, isValidPort } from "../../widgets/form-state";
import type { TransferredSettings } from "./qr-payload";

type Check = [isRight: (value: string) => boolean, messageKey: string];

const HOST: Check = [isValidHost, "common.hostError"];
const PORT: Check = [isValidPort, "email.portError"];

/** Those of the forms where a user would type the same; a blank value clears the setting. */
const CHECKS: Readonly<Record<string, Check>> = {
  [BASE_INFO_KEYS.currency]: [isCurrencyCode, "baseInfo.currencyError"],
  // Numbers beyond can't be counted on, one by one.
  [BASE_INFO_KEYS.receiptNextNumber]: [(value) => /^\d{1,15}$/.test(value), "importExport.qrCounterError"],
  [EMAIL_KEYS.smtpHost]: HOST,
  [EMAIL_KEYS.smtpPort]: PORT,
  [TSE_KEYS.serverHost]: HOST,
  [TSE_KEYS.serverPort]: PORT,
  [TSE_KEYS.cashRegisterId]: [(value) => !value.includes(";"), "tse.semicolonError"],
  [SYNC_KEYS.host]: HOST,
  [SYNC_KEYS.port]: PORT,
  [SYNC_KEYS.cert]: [isAcceptableCertificate, "sync.certificateError"],
  [SUMUP_KEYS.merchantCode]: [isValidMerchantCode, "sumup.merchantCodeError"],
  [SUMUP_KEYS.apiKey]: [isValidSumUpApiKey, "sumup.apiKeyError"],
  [CUSTOM_LANGUAGE_KEY]: [
    (value) => parseLanguageExport(JSON.stringify(buildLanguageExport(parseJson(value) as never))).ok,
    "customSettings.invalid",
  ],
  [CUSTOM_THEME_KEY]: [
    (value) => parseThemeExport(JSON.stringify(buildThemeExport(parseJson(value) as never))).ok,
    "customSettings.invalid",
  ],
};

/** Names the first setting that no form would take, in the user's language; empty: all are right. */
export function describeWrongSetting(settings: TransferredSettings): string {
  // Stops at the first failure in the order of the given object, so a second wrong setting shows
  // up once the first is put right or left out.
  for (const [key, value] of Object.entries(settings)) {
    // A key without an entry yields an empty tuple: `isRight` is undefined and the value passes
    // unchecked.
    const [isRight, messageKey] = CHECKS[key] ?? [];
    // The blank test has to come before the check. The receipt counter's pattern wants 1 to 15
    // digits, so "" would be refused although it is meant to clear the setting; "12a" does get the
    // message.
    if (isRight && !isBlank(value) && !isRight(value)) {
      return t("importExport.qrWrongSetting", { key, reason: t(messageKey!) });
    }
  }
  return "";
}
