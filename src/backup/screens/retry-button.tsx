/*
 * Draws the queue's retry button from the status alone: it shows progress and is locked while
 * `flushing`, and is also locked without a configured bucket or with an `openCount` of 0, when
 * there is nothing to send.
 */
import { use } from "react";
import { LocaleContext } from "../../i18n/providers";
import { Button } from "../../widgets/kit";
import type { S3BackupStatus } from "../service";

export interface RetryButtonProps {
  status: S3BackupStatus;
  onPress: () => void;
  testID: string;
}

export function RetryButton({ status: { flushing, configured, openCount }, onPress, testID }: RetryButtonProps) {
  const { t } = use(LocaleContext);
  return (
    <Button
      mode="outlined"
      size="extra-small"
      icon="refresh"
      loading={flushing}
      disabled={flushing || !configured || openCount === 0}
      onPress={onPress}
      testID={testID}
    >
      {t(flushing ? "importExport.s3QueueFlushing" : "importExport.s3QueueRetryButton")}
    </Button>
  );
}
