import { t } from "../i18n";
import { toText } from "../platform/values";
import { getPrinterSettings } from "../storage/settings/printer";
import { getActiveTseType, getTsePrinterHost, getTseSettings, type TseSettings } from "../storage/settings/tse";
import { finishTseTransaction, startTseTransaction } from "./cloud/cloud-client";
import type { TimeAdminLogin } from "./epson/epson-login";
import type { EpsonEndpoint } from "./epson/epson-requests";
import { epsonFinishTransaction, epsonStartTransaction, type TransactionData } from "./epson/epson-transactions";
import type { TseFinishResult, TseStartResult } from "./types";

/** The TSE that signs at this moment, with the till's stored credentials. */
export interface ActiveTse {
  start(externalTransactionId: string, data?: TransactionData): Promise<TseStartResult>;
  finish(transactionNumber: string, data: TransactionData): Promise<SignedFinish>;
}

export type SignedFinish = TseFinishResult & { signatureValue: string };

/** An empty answer, or a page that something on the way sent instead, must not pass for a signature. */
function requireSignature(finish: TseFinishResult): SignedFinish {
  const signatureValue = (toText(finish.signatureValue) || toText(finish.signature)).trim();
  if (!signatureValue) {
    throw new Error(t("tse.customSigMissingSignature", "TSE response did not include a signature."));
  }
  return { ...finish, signatureValue };
}

export function getEpsonEndpoint(tse: TseSettings = getTseSettings()): EpsonEndpoint {
  return { host: getTsePrinterHost(tse, getPrinterSettings()), port: tse.epsonPort };
}

export function getTimeAdminLogin(tse: TseSettings = getTseSettings()): TimeAdminLogin {
  return { clientId: tse.cashRegisterId, timeAdminPin: tse.epsonTimeAdminPin, secretKey: tse.epsonSecretKey };
}

/** Transactions of another client of the same TSE are reached by its id. */
export function getActiveTse(clientId = getTseSettings().cashRegisterId): ActiveTse {
  const tse = getTseSettings();
  if (getActiveTseType(tse, getPrinterSettings()) === "epson") {
    const endpoint = getEpsonEndpoint(tse);
    const login = { ...getTimeAdminLogin(tse), clientId };
    return {
      start: (_externalTransactionId, data) => epsonStartTransaction(endpoint, login, data),
      finish: async (transactionNumber, data) =>
        requireSignature(await epsonFinishTransaction(endpoint, login, transactionNumber, data)),
    };
  }
  return {
    start: (externalTransactionId, data) => startTseTransaction(tse, clientId, externalTransactionId, data),
    finish: async (transactionNumber, data) =>
      requireSignature(await finishTseTransaction(tse, clientId, transactionNumber, data)),
  };
}
