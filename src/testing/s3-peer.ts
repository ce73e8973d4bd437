import { https } from "../../host/modules/https";
import { type S3BucketOptions, type S3BucketPeer, startS3Bucket } from "../../peers/s3-bucket";
import { setDeployment } from "../platform/deployment";
import { getPlatform, installPlatform } from "../platform/platform";
import { saveS3BackupSettings } from "../storage/settings/s3-backup";

/** A simulated bucket for which the till is set up, reached through the real module of the device host. */
export async function startBackupBucket(options?: S3BucketOptions): Promise<S3BucketPeer> {
  const bucket = await startS3Bucket(options);
  installPlatform({ ...getPlatform(), https });
  setUpBucket(bucket);
  return bucket;
}

export function setUpBucket({ bucket, accessKey, secretKey, deployment }: S3BucketPeer): void {
  setDeployment(deployment);
  saveS3BackupSettings({ bucket, region: "", accessKey, secretKey });
}
