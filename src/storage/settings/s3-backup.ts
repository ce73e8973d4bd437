import { getSetting, S3_BACKUP_KEYS, saveSettings } from "../settings-store";
import { type Given, isBlank, toTrimmedText } from "./values";

/** `bucket` may carry the scheme "s3://" and a key prefix after its first slash. */
export type S3BackupSettings = Record<keyof typeof S3_BACKUP_KEYS, string>;

export interface S3BucketConfig {
  bucket: string;
  /** Empty, or a key prefix that ends in one slash. */
  prefix: string;
}

const FIELDS = Object.keys(S3_BACKUP_KEYS) as (keyof S3BackupSettings)[];

export function getS3BackupSettings(): S3BackupSettings {
  return Object.fromEntries(FIELDS.map((field) => [field, getSetting(S3_BACKUP_KEYS[field])])) as S3BackupSettings;
}

export function saveS3BackupSettings(fields: Given<S3BackupSettings>): void {
  saveSettings(
    "s3backup",
    FIELDS.map((field) => [S3_BACKUP_KEYS[field], toTrimmedText(fields[field])]),
  );
}

export function parseS3BucketConfig(text: string | null | undefined): S3BucketConfig {
  const path = trimSlashes((text ?? "").trim().replace(/^s3:\/\//i, ""));
  const slash = path.indexOf("/");
  if (slash < 0) return { bucket: path, prefix: "" };
  const prefix = trimSlashes(path.slice(slash));
  return { bucket: path.slice(0, slash).trim(), prefix: prefix && `${prefix}/` };
}

export function isS3BackupConfigured(settings: S3BackupSettings = getS3BackupSettings()): boolean {
  return (
    parseS3BucketConfig(settings.bucket).bucket !== "" && !isBlank(settings.accessKey) && !isBlank(settings.secretKey)
  );
}

function trimSlashes(path: string): string {
  return path.replace(/^\/+/, "").replace(/\/+$/, "");
}
