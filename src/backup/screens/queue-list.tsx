/*
 * Shows the backup's upload queue as a scrolling list of bordered entries, or a single sentence
 * when no entry is listed. `QueueList` chooses between these from `status` alone and leaves each
 * entry to `QueueItem`. `isBackupIncomplete` covers what a list can't show: a backup that never
 * got into the queue leaves no entry behind, only a text in the status.
 */
import { use } from "react";
import { ScrollView, StyleSheet, View } from "react-native";
import { LocaleContext } from "../../i18n/providers";
import { Text, useAppTheme } from "../../widgets/kit";
import { explainBackupFailure } from "../failure-texts";
import type { S3BackupQueueItem, S3BackupStatus } from "../service";

export interface QueueListProps {
  status: S3BackupStatus;
  maxHeight: number;
  maxErrorLines: number;
}

/** Something that belongs into the queue has not got there. */
export const isBackupIncomplete = ({ lastError, archiveNotKept }: S3BackupStatus): boolean =>
  Boolean(lastError || archiveNotKept);

/** What still waits for its upload, or why nothing does. */
export function QueueList({ status, maxHeight, maxErrorLines }: QueueListProps) {
  const { t } = use(LocaleContext);
  const { colors } = useAppTheme();
  const { items, configured } = status;
  if (items.length > 0) {
    // A `tabIndex` of 0 puts the list into the normal tab order, so that it can be scrolled from a
    // keyboard.
    return (
      <ScrollView style={{ maxHeight }} contentContainerStyle={styles.list} {...{ tabIndex: 0 }}>
        {items.map((item) => (
          <QueueItem key={item.id} item={item} maxErrorLines={maxErrorLines} />
        ))}
      </ScrollView>
    );
  }
  // Reached only with an empty list. `configured` is asked first, so without a configured bucket
  // the reader is told just that, even if the status still holds an error.
  if (configured && isBackupIncomplete(status)) {
    return (
      <Text variant="bodyMedium" style={{ color: colors.error }}>
        {t("importExport.s3QueueIncomplete")}
      </Text>
    );
  }
  return (
    <Text variant="bodyMedium" style={{ color: colors.onSurfaceVariant }}>
      {t(configured ? "importExport.s3QueueEmpty" : "importExport.s3QueueNotConfigured")}
    </Text>
  );
}

function QueueItem({ item, maxErrorLines }: { item: S3BackupQueueItem; maxErrorLines: number }) {
  const { t } = use(LocaleContext);
  const { colors } = useAppTheme();
  // `lastError` is shown whatever the item's status is, so one that waits again can still tell why
  // it failed before. If `explainBackupFailure` gives no text, the raw error takes its place.
  const { objectKey, eventType, entityId, attempts, status, lastError } = item;
  const isFailed = status === "failed";
  // Empty facts are dropped before joining, so an item without an entity id reads "receipt · …"
  // and not "receipt ·  · …".
  const facts = [eventType, entityId, t("importExport.s3QueueAttempts", { count: attempts })];
  return (
    <View style={[styles.item, { borderColor: isFailed ? colors.error : colors.outlineVariant }]}>
      <View style={styles.row}>
        <Text variant="bodySmall" numberOfLines={1} style={styles.key}>
          {objectKey}
        </Text>
        <Text variant="labelSmall" style={{ color: isFailed ? colors.error : colors.onPrimaryContainer }}>
          {t(isFailed ? "importExport.s3QueueStatusFailed" : "importExport.s3QueueStatusPending")}
        </Text>
      </View>
      <Text variant="bodySmall" style={{ color: colors.onSurfaceVariant }}>
        {facts.filter(Boolean).join(" · ")}
      </Text>
      {lastError && (
        <Text variant="bodySmall" numberOfLines={maxErrorLines} style={{ color: colors.error }}>
          {explainBackupFailure(lastError) || lastError}
        </Text>
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  list: { gap: 8 },
  item: { borderWidth: 1, borderRadius: 8, padding: 8, gap: 2 },
  row: { flexDirection: "row", alignItems: "center", gap: 8 },
  key: { flex: 1, fontFamily: "monospace" },
});
