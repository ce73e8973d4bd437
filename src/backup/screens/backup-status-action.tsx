/*
 * Shows how the S3 backups stand, as a coloured icon in the app bar and, once that is opened, as a
 * dialog with a summary beside the queue. One status object held in the state of the action feeds
 * the icon colour, both columns and the retry button, so they agree with each other. The service
 * replaces that object through a subscription, and opening the dialog reads it once more. Retrying
 * changes nothing here directly; a new status has to come in by one of those two ways.
 */
import { use, useEffect, useState } from "react";
import { StyleSheet, View } from "react-native";
import { formatDateTime } from "../../i18n/format";
import { LocaleContext } from "../../i18n/providers";
import { ErrorText } from "../../widgets/error-text";
import { Text, type ThemeColors, useAppTheme } from "../../widgets/kit";
import { PosDialogTwoColumnBody } from "../../widgets/pos-dialog-two-column-body";
import { StatusAction } from "../../widgets/status-action";
import { StatusHeading } from "../../widgets/status-lines";
import { explainBackupFailure } from "../failure-texts";
import { getS3BackupStatus, onS3BackupStatusChange, retryS3BackupQueue, type S3BackupStatus } from "../service";
import { isBackupIncomplete, QueueList } from "./queue-list";
import { RetryButton } from "./retry-button";

/**
 * Trouble outranks activity: an active queue with 2 open entries gives the error colour, not
 * primary. With 0 open entries and nothing incomplete, active gives primary and inactive the muted
 * colour.
 */
export function backupIconColor(status: S3BackupStatus, colors: ThemeColors): string {
  const { openCount, active } = status;
  if (openCount > 0 || isBackupIncomplete(status)) return colors.error;
  return active ? colors.primary : colors.onSurfaceVariant;
}

/** Tells in the app bar whether all backups have arrived. */
export function BackupStatusAction() {
  const { t } = use(LocaleContext);
  const { colors } = useAppTheme();
  // The function is handed over uncalled, so React reads the status for the first render only.
  const [status, setStatus] = useState(getS3BackupStatus);
  // What the subscription returns becomes the cleanup of the effect, so it has to be the function
  // that unsubscribes. The empty dependency list keeps one subscription per mount.
  useEffect(() => onS3BackupStatusChange(setStatus), []);
  const retry = () => {
    // Nobody awaits a button press, so a rejection has to end here or it would go unhandled. It is
    // only logged; the dialog shows what the status reports.
    retryS3BackupQueue().catch((error) => console.error("[BackupStatusAction] Retry S3 queue failed:", error));
  };
  return (
    <StatusAction
      icon="backup-restore"
      color={backupIconColor(status, colors)}
      title={t("pos.backups")}
      testID="pos-backups"
      dialogName="backups"
      section="importexport"
      maxWidth={{ portrait: 400, landscape: 620 }}
      onOpen={() => setStatus(getS3BackupStatus())}
      renderBody={(ctx, { vertical }) => (
        <PosDialogTwoColumnBody
          ctx={ctx}
          vertical={vertical}
          left={<Summary status={status} />}
          right={<Queue status={status} />}
          footer={
            <View style={styles.footer}>
              <RetryButton status={status} onPress={retry} testID="dialog-pos-backups-retry" />
            </View>
          }
        />
      )}
    />
  );
}

/**
 * The first match wins, so the order matters. With 3 open entries, a running flush still reads as
 * flushing; without one, an active queue reads as pending, and an inactive but configured one as
 * stopped. It returns a text key, which Summary translates.
 */
function describeState({ flushing, active, openCount, configured }: S3BackupStatus, colors: ThemeColors) {
  if (flushing) return { key: "importExport.s3QueueFlushing", color: colors.onPrimaryContainer };
  if (active && openCount > 0) return { key: "backupStatus.queuePending", color: colors.error };
  if (active) return { key: "backupStatus.active", color: colors.onPrimaryContainer };
  if (configured) return { key: "backupStatus.stopped", color: colors.error };
  return { key: "backupStatus.notConfigured", color: colors.onSurfaceVariant };
}

function Summary({ status }: { status: S3BackupStatus }) {
  const { t, locale } = use(LocaleContext);
  const { colors } = useAppTheme();
  const { configured, bucket, region, lastSuccessAt, lastError, archiveNotKept } = status;
  const state = describeState(status, colors);
  // A missing or zero time reads as "never" instead of being formatted as a date.
  const time = lastSuccessAt ? formatDateTime(new Date(lastSuccessAt), locale) : t("common.never");
  return (
    <View style={styles.column}>
      <StatusHeading>{t("importExport.s3SectionTitle")}</StatusHeading>
      <Text variant="bodyMedium">
        {t("backupStatus.state")} <Text style={[styles.bold, { color: state.color }]}>{t(state.key)}</Text>
      </Text>
      <Text variant="bodyMedium">
        {t("backupStatus.bucket")} <Text style={styles.mono}>{bucket || t("backupStatus.notConfigured")}</Text>
      </Text>
      <Text variant="bodyMedium">
        {t("backupStatus.region")} <Text style={styles.mono}>{region || t("backupStatus.regionAuto")}</Text>
      </Text>
      <Text variant="bodyMedium">{t("backupStatus.lastUpload", { time })}</Text>
      {!configured && (
        <Text variant="bodySmall" style={{ color: colors.onSurfaceVariant }}>
          {t("importExport.s3QueueNotConfigured")}
        </Text>
      )}
      <ErrorText variant="bodySmall" text={archiveNotKept} testID="backup-archive-not-kept" />
      <ErrorText variant="bodySmall" text={lastError ?? ""} explanation={explainBackupFailure(lastError)} />
    </View>
  );
}

/**
 * The heading takes its colour from openCount alone, while the icon also heeds isBackupIncomplete.
 */
function Queue({ status }: { status: S3BackupStatus }) {
  const { t } = use(LocaleContext);
  const { colors } = useAppTheme();
  return (
    <View style={styles.column}>
      <StatusHeading color={status.openCount > 0 ? colors.error : undefined}>
        {t("importExport.s3QueueTitle", { count: status.openCount })}
      </StatusHeading>
      <QueueList status={status} maxHeight={220} maxErrorLines={2} />
    </View>
  );
}

/**
 * The cast on mono lets a web style through the type check; with it a long bucket name breaks
 * anywhere instead of running out of its column.
 */
const styles = StyleSheet.create({
  column: { gap: 6 },
  bold: { fontWeight: "bold" },
  mono: { fontFamily: "monospace", overflowWrap: "anywhere" } as object,
  footer: { flexDirection: "row", justifyContent: "flex-end" },
});
