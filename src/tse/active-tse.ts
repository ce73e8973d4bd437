import { t } from "../i18n";
import type { Receipt } from "../sales/types";
import { getPrinterSettings } from "../storage/settings/printer";
import { getActiveTseType, getTsePrinterHost, getTseSettings, type TseSettings } from "../storage/settings/tse";
import { finishTseTransaction, startTseTransaction } from "./cloud/cloud-client";
import { findLostTransaction } from "./cloud/lost-transaction";
import type { TimeAdminLogin } from "./epson/epson-login";
import type { EpsonEndpoint } from "./epson/epson-requests";
import { epsonFinishTransaction, epsonStartTransaction, type TransactionData } from "./epson/epson-transactions";
import type { TseFinishResult, TseStartResult } from "./types";

/** The TSE that signs at this moment, with the till's stored credentials. */
export interface ActiveTse {
  /** The till's id there. */
  clientId: string;
  isStillActive(): boolean;
  /** A start for this receipt that reached the TSE, though the till never heard its answer. */
  findLostStart(receipt: Pick<Receipt, "id" | "createdAt">): Promise<TseStartResult | null>;
  start(externalTransactionId: string, data?: TransactionData): Promise<TseStartResult>;
  finish(transactionNumber: string, data: TransactionData): Promise<SignedFinish>;
}

export type SignedFinish = TseFinishResult & { signatureValue: string };

/** An empty answer, or whatever something on the way sent instead, must not pass for a signature. */
function requireSignature(finish: TseFinishResult): SignedFinish {
  const texts = [finish.signatureValue, finish.signature].filter((value) => typeof value === "string");
  const signatureValue = texts.map((text) => text.trim()).find(Boolean);
  if (!signatureValue) {
    throw new Error(t("tse.customSigMissingSignature", "TSE response did not include a signature."));
  }
  return { ...finish, signatureValue };
}

export function getEpsonEndpoint(tse: TseSettings = getTseSettings()): EpsonEndpoint {
  return { host: getTsePrinterHost(tse, getPrinterSettings()), port: tse.epsonPort };
}

export function getTimeAdminLogin(tse: TseSettings = getTseSettings()): TimeAdminLogin {
  const { cashRegisterId: clientId, epsonTimeAdminPin: timeAdminPin, epsonSecretKey: secretKey } = tse;
  return { clientId, timeAdminPin, secretKey, isAutomatic: true };
}

/** What makes a change of settings lead to another TSE, or to the same one under another name. */
function describePlace(): string {
  const tse = getTseSettings();
  const type = getActiveTseType(tse, getPrinterSettings());
  const place = type === "epson" ? getEpsonEndpoint(tse) : { host: tse.serverHost, port: tse.serverPort };
  return JSON.stringify([type, place, tse.cashRegisterId]);
}

/** Transactions of another client of the same TSE are reached by its id. */
export function getActiveTse(clientId = getTseSettings().cashRegisterId): ActiveTse {
  const tse = getTseSettings();
  const place = describePlace();
  const identity = { clientId: clientId.trim(), isStillActive: () => describePlace() === place };
  if (getActiveTseType(tse, getPrinterSettings()) === "epson") {
    const endpoint = getEpsonEndpoint(tse);
    const login = { ...getTimeAdminLogin(tse), clientId };
    return {
      ...identity,
      start: (_externalTransactionId, data) => epsonStartTransaction(endpoint, login, data),
      // The printer's list has numbers only.
      findLostStart: async () => null,
      finish: async (transactionNumber, data) =>
        requireSignature(await epsonFinishTransaction(endpoint, login, transactionNumber, data)),
    };
  }
  return {
    ...identity,
    start: (externalTransactionId, data) => startTseTransaction(tse, clientId, externalTransactionId, data),
    findLostStart: (receipt) => findLostTransaction(tse, identity.clientId, receipt),
    finish: async (transactionNumber, data) =>
      requireSignature(await finishTseTransaction(tse, clientId, transactionNumber, data)),
  };
}
