import { t } from "../i18n";
import { getS3BackupSettings, parseS3BucketConfig } from "../storage/settings/s3-backup";

const hasDotInBucket = () => parseS3BucketConfig(getS3BackupSettings().bucket).bucket.includes(".");

/** What S3 and the transport say is English and meant for whoever helps; this is for the shop. */
const EXPLANATIONS: [pattern: RegExp, explain: () => string][] = [
  [/could not be queued/, () => "notQueued"],
  [/^S3 .*(?:may only hold|invalid path)/, () => "invalidPlace"],
  [/RequestTimeTooSkewed/, () => "wrongClock"],
  [/InvalidAccessKeyId|SignatureDoesNotMatch/, () => "wrongKeys"],
  [/AccessDenied/, () => "accessDenied"],
  [/NoSuchBucket/, () => "noBucket"],
  [/^S3 PUT failed \(5/, () => "refusedForNow"],
  [/database|no closing|MB are free/i, () => "notPrepared"],
  [/^Failed to fetch/, () => "noAccessFromPage"],
  [/certificate|altname/i, () => (hasDotInBucket() ? "bucketWithDot" : "noAnswer")],
  [/ENOTFOUND/, () => (getS3BackupSettings().region.trim() ? "noAnswerFromRegion" : "noAnswer")],
  [/^(?!S3 )/, () => "noAnswer"],
];

/** Empty for a message that speaks for itself. */
export function explainBackupFailure(message: string | null): string {
  const found = message && EXPLANATIONS.find(([pattern]) => pattern.test(message));
  return found ? t(`importExport.s3Failures.${found[1]()}`) : "";
}
