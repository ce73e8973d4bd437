/*
 * Turns a TSE archive and what is known of the till into everything a backup needs: file names,
 * object keys, a metadata object and its text form. The timestamp is settled first, the names are
 * built from it, and the metadata takes up those names together with the device data. Nothing is
 * stored or sent here; the caller gets one object with all of it.
 */
import { buildBackupObjectKey, toBackupTimestamp } from "../storage/backup-timestamp";
import type { BaseInfoSettings } from "../storage/settings/base-info";
import type { TseSettings } from "../storage/settings/tse";
import type { TseArchive } from "./archive-reader";
import type { TseStatus } from "./status";

/**
 * This list drives both the BackupTseDevice type and the copying in describeBackupTseDevice, so a
 * field added here reaches the metadata without another change.
 */
const DEVICE_FIELDS = [
  "serial",
  "algorithm",
  "publicKey",
  "timeFormat",
  "signingTimeFormat",
  "leafCertificate",
] as const;

export type BackupTseDevice = Record<"source" | (typeof DEVICE_FIELDS)[number], string>;

export interface TseTarMetadata {
  schemaVersion: 1;
  type: "tsetar_metadata";
  exportMode: "full";
  deleteData: false;
  exportedAt: string;
  reconciliationId?: number | string;
  tarFileName: string;
  tarObjectKey: string;
  metaFileName: string;
  metaObjectKey: string;
  tarByteLength: number;
  tarSha256: string;
  cashRegisterId: string;
  company: string;
  locationName: string;
  tse: BackupTseDevice & { signatureCounter: string; transactionCounter: string };
}

export interface TseTarBackupPayloads extends TseArchive {
  timestamp: string;
  fileName: string;
  metaFileName: string;
  tarObjectKey: string;
  metaObjectKey: string;
  byteLength: number;
  metadata: TseTarMetadata;
  metaBody: string;
}

export interface TseTarBackupInput extends TseArchive {
  source?: string;
  reconciliationId?: number | string | null;
  tseStatus?: Partial<TseStatus> | null;
  baseInfo?: Partial<BaseInfoSettings> | null;
  tseSettings?: Partial<TseSettings> | null;
  exportedAt?: string;
  timestamp?: string;
}

/**
 * Missing, null and empty members all become empty text, so every listed field is present in the
 * result. Without a status the source is "none".
 */
export function describeBackupTseDevice(status: Partial<TseStatus> | null | undefined): BackupTseDevice {
  const fields = DEVICE_FIELDS.map((field) => [field, status?.[field] || ""]);
  return { source: status?.source || "none", ...Object.fromEntries(fields) };
}

export function buildTseTarBackupPayloads(input: TseTarBackupInput): TseTarBackupPayloads {
  const { bytes, tarSha256, source = "epson", tseStatus, baseInfo, exportedAt = new Date().toISOString() } = input;
  // Worked out once and used for all four names: the shared timestamp is what ties an archive to
  // its metadata file.
  const timestamp = toBackupTimestamp(input.timestamp);
  const names = {
    tarFileName: `tsetar_${timestamp}.tar`,
    tarObjectKey: buildBackupObjectKey("tsetar", timestamp, { ext: "tar" }),
    metaFileName: `tsetar_${timestamp}_meta.txt`,
    metaObjectKey: buildBackupObjectKey("tsetar", timestamp, { suffix: "_meta" }),
  };
  const device = describeBackupTseDevice(tseStatus);
  // A null or undefined reconciliationId leaves the member out altogether, while 0 is kept because
  // the test is against null and not for truth.
  const metadata: TseTarMetadata = {
    schemaVersion: 1,
    type: "tsetar_metadata",
    exportMode: "full",
    deleteData: false,
    exportedAt,
    ...(input.reconciliationId != null && { reconciliationId: input.reconciliationId }),
    ...names,
    tarByteLength: bytes.length,
    tarSha256,
    cashRegisterId: input.tseSettings?.cashRegisterId || "",
    company: baseInfo?.company || "",
    locationName: baseInfo?.locationName || "",
    tse: {
      ...device,
      source: source || (tseStatus ? device.source : "epson"),
      signatureCounter: tseStatus?.signatureCounter || "",
      transactionCounter: tseStatus?.transactionCounter || "",
    },
  };
  const { tarFileName, ...keys } = names;
  // This text is a snapshot of the metadata object; a later change to the object would not reach
  // it.
  const metaBody = `${JSON.stringify(metadata, null, 2)}\n`;
  return { timestamp, fileName: tarFileName, ...keys, byteLength: bytes.length, tarSha256, bytes, metadata, metaBody };
}
