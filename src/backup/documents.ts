import type { SumUpTransaction } from "../payments/transaction-store";
import { cashMovementOf } from "../sales/cash-movement-lines";
import { toNumber } from "../sales/money";
import { hasStatus, readPaymentMethod } from "../sales/receipt-state";
import type { Receipt, ReceiptLine, Reconciliation, ReconciliationReport } from "../sales/types";
import type { BaseInfoSettings } from "../storage/settings/base-info";
import type { TseSettings } from "../storage/settings/tse";
import { S3_BACKUP_KEYS, SECRET_SETTING_KEYS } from "../storage/settings-keys";
import { buildTseQrString } from "../tse/process-data";
import type { TseStatus } from "../tse/status";
import { describeBackupTseDevice } from "../tse/tar-export-payloads";

export type ReceiptBackupType = "receipt" | "storno" | "deposit" | "withdrawal" | "retoure" | "invoice";
export type S3BackupEventType = ReceiptBackupType | "reconciliation" | "settings" | "tsetar" | "tsetar_meta";

export interface BackupPayload<Type extends S3BackupEventType = S3BackupEventType> {
  eventType: Type;
  /** A JSON text. Members without a value are left out. */
  body: string;
}

/** Whoever reads the bucket must not be able to log in as the till. The id of an access key opens nothing. */
export const CREDENTIAL_SETTING_KEYS: ReadonlySet<string> = new Set(
  [...SECRET_SETTING_KEYS].filter((key) => key !== S3_BACKUP_KEYS.accessKey),
);

interface Surroundings {
  tseStatus?: Partial<TseStatus> | null;
  /** ISO 8601. */
  backedUpAt: string;
}

export interface ReceiptBackupInput extends Surroundings {
  receipt: Receipt;
  cardPayment?: SumUpTransaction | null;
  baseInfo?: Partial<BaseInfoSettings> | null;
  tseSettings?: Partial<TseSettings> | null;
  reason?: string;
}

/**
 * The content's members follow version and type in the order in which the builder lists them.
 * JSON.stringify drops undefined members but writes null, so a builder uses undefined for what
 * should be absent and null for what should be seen to be empty.
 */
function toDocument<Type extends S3BackupEventType>(type: Type, content: object): BackupPayload<Type> {
  return { eventType: type, body: `${JSON.stringify({ schemaVersion: 1, type, ...content }, null, 2)}\n` };
}

const describeDevice = (status: Surroundings["tseStatus"]) => (status ? describeBackupTseDevice(status) : null);

/**
 * Copies the receipt and its lines without imageUri; the caller's receipt keeps its pictures.
 * Missing lines become an empty list.
 */
function withoutPictures(receipt: Receipt): Receipt {
  const lines = (receipt.lines ?? []).map(({ imageUri: _picture, ...line }): ReceiptLine => line);
  return { ...receipt, lines };
}

/**
 * The first rule that fits wins, so their order matters: a cancelled withdrawal is a storno, and a
 * return paid by invoice is a retoure.
 */
export function classifyReceiptBackupType(receipt: Receipt): ReceiptBackupType {
  if (hasStatus(receipt, "cancelled", "canceled")) return "storno";
  const movement = cashMovementOf(receipt);
  if (movement) return movement;
  // A returnOf of blanks alone doesn't make a return.
  if (receipt.returnOf?.trim()) return "retoure";
  if (readPaymentMethod(receipt.paymentMethod) === "invoice") return "invoice";
  // The sign decides only when nothing before it did: -5 gives "retoure", 0 gives "receipt".
  return toNumber(receipt.total) < 0 ? "retoure" : "receipt";
}

/** The text of the receipt's fiscal QR code; null where something of it is missing. */
export function buildTseQrSafe(receipt: Receipt, status: Surroundings["tseStatus"]): string | null {
  const { tseStart: start, tseFinish: finish, tseContext: context } = receipt;
  // What was recorded with the receipt goes before the device's present status. An empty string
  // counts as missing, here and in the details below.
  const publicKey = context?.publicKey || status?.publicKey;
  if (!start || !finish || !context?.clientId || !context.processData || !publicKey) return null;
  const { clientId, processData } = context;
  const tssDetails = {
    publicKey,
    algorithm: context.algorithm || status?.algorithm || "",
    timeFormat: context.timeFormat || status?.timeFormat || "",
    signingTimeFormat: context.signingTimeFormat || status?.signingTimeFormat || "",
  };
  // A time that can't be read makes the QR builder throw. Answering null keeps one bad signature
  // from stopping the backup of its receipt, or of a whole reconciliation.
  try {
    return buildTseQrString({ clientId, processData, start, finish, tssDetails });
  } catch {
    return null;
  }
}

export function buildReceiptBackupPayload(input: ReceiptBackupInput): BackupPayload<ReceiptBackupType> {
  const { receipt, cardPayment, tseStatus, baseInfo, tseSettings, backedUpAt, reason } = input;
  // An empty reason and a missing card payment vanish from the text, whereas till id, company and
  // location stay as empty strings, so readers find those keys in every receipt's document.
  return toDocument(classifyReceiptBackupType(receipt), {
    backedUpAt,
    reason: reason || undefined,
    cashRegisterId: tseSettings?.cashRegisterId || "",
    company: baseInfo?.company || "",
    locationName: baseInfo?.locationName || "",
    receipt: withoutPictures(receipt),
    tse: {
      transactionNumber: receipt.tseTransactionNumber || null,
      start: receipt.tseStart,
      finish: receipt.tseFinish,
      context: receipt.tseContext,
      qrString: buildTseQrSafe(receipt, tseStatus),
      error: receipt.tseError || null,
      device: describeDevice(tseStatus),
    },
    sumupTransaction: cardPayment ?? undefined,
  });
}

/**
 * Each receipt carries its QR text beside its own members, as tseQrString. The device is described
 * once for all, and its status fills gaps in the signature of any receipt.
 */
export function buildReconciliationBackupPayload(
  input: Surroundings & {
    reconciliation: Reconciliation;
    report: ReconciliationReport | null;
    receipts: readonly Receipt[];
  },
): BackupPayload<"reconciliation"> {
  const { reconciliation, report, receipts, tseStatus, backedUpAt } = input;
  return toDocument("reconciliation", {
    backedUpAt,
    reconciliation,
    report,
    tse: { device: describeDevice(tseStatus) },
    receipts: receipts.map((receipt) => ({
      ...withoutPictures(receipt),
      tseQrString: buildTseQrSafe(receipt, tseStatus),
    })),
  });
}

export function buildSettingsBackupPayload(input: {
  settings: Readonly<Record<string, string>>;
  source?: string;
  backedUpAt: string;
}): BackupPayload<"settings"> {
  const { settings, source, backedUpAt } = input;
  // Whatever the set doesn't name is written to the backup: a new credential must be added to
  // SECRET_SETTING_KEYS to be kept out.
  const shared = Object.keys(settings).filter((key) => !CREDENTIAL_SETTING_KEYS.has(key));
  // Sorting makes the text independent of the order in which the settings were read: zz, company
  // comes out as company, zz.
  return toDocument("settings", {
    backedUpAt,
    source: source || "settings",
    settings: Object.fromEntries(shared.sort().map((key) => [key, settings[key]])),
  });
}
