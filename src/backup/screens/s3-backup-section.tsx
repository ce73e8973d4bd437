/*
 * Renders the S3 card of the import and export section: the bucket's settings with a save button,
 * and below them the upload queue with its retry button. All state lives in one `S3BackupEditor`;
 * typing goes through `changeEntry`, the buttons call `onSave` and `onRetry`, and the new state
 * comes back through `useStateHolder`. The queue part only reads `status`, which the editor keeps
 * up to date while the card is mounted.
 */
import { use, useEffect } from "react";
import { StyleSheet, View } from "react-native";
import { LocaleContext } from "../../i18n/providers";
import { AppSnackbar } from "../../widgets/app-snackbar";
import { AppTextInput, isSettingsFieldDirty } from "../../widgets/app-text-input";
import { ErrorText } from "../../widgets/error-text";
import { FormCard } from "../../widgets/form-card";
import { FormHeading } from "../../widgets/form-heading";
import { Button, Text, useAppTheme } from "../../widgets/kit";
import { SecretInput } from "../../widgets/secret-input";
import { useStateHolder } from "../../widgets/use-state-holder";
import { QueueList } from "./queue-list";
import { RetryButton } from "./retry-button";
import { S3BackupEditor, type S3EntryName } from "./s3-backup-editor";

/**
 * The inputs are drawn in this order. `name` is the settings key and also ends the test id, as in
 * `s3-bucket`; `label` is a translation key, whereas `placeholder` is shown as it stands.
 */
const ENTRIES: readonly { name: S3EntryName; label: string; placeholder?: string; isSecret?: boolean }[] = [
  { name: "bucket", label: "importExport.s3Bucket", placeholder: "s3://my-bucket/" },
  { name: "region", label: "importExport.s3Region", placeholder: "eu-central-1" },
  { name: "accessKey", label: "importExport.s3AccessKey" },
  { name: "secretKey", label: "importExport.s3SecretKey", isSecret: true },
];

/** Where backups go, and what still waits. `disabled`: the database is being copied or exchanged. */
export function S3BackupSection({ disabled = false }: { disabled?: boolean }) {
  const { t } = use(LocaleContext);
  const { colors } = useAppTheme();
  const [editor, state] = useStateHolder(() => new S3BackupEditor());
  // `show` returns its own unsubscriber, which React runs as the cleanup on unmount, so no
  // subscription outlives the card.
  useEffect(() => editor.show(), [editor]);
  const { entries, saved, saving, status, snackbar } = state;
  return (
    <FormCard testID="s3-backup">
      <FormHeading
        isGroup
        title={t("importExport.s3SectionTitle")}
        description={t("importExport.s3SectionDescription")}
      />
      {ENTRIES.map(({ name, label, placeholder, isSecret }) => {
        // The capital letter is needed: JSX takes a lower-case name for a built-in element, not
        // for the component held by a variable. Both components get the same props, so an entry
        // becomes a secret one by its flag alone.
        const Input = isSecret ? SecretInput : AppTextInput;
        return (
          <Input
            key={name}
            label={t(label)}
            placeholder={placeholder}
            value={entries[name]}
            onChangeText={(text) => editor.changeEntry(name, text)}
            dirty={isSettingsFieldDirty(entries[name], saved[name])}
            disableAutofill
            autoCapitalize="none"
            autoCorrect={false}
            testID={`s3-${name}`}
          />
        );
      })}
      <Button
        mode="contained"
        icon="content-save"
        loading={saving}
        disabled={saving || disabled}
        onPress={editor.onSave}
        style={styles.save}
        testID="s3-save"
      >
        {t("common.save")}
      </Button>
      <View style={styles.queueTitle}>
        <Text variant="titleSmall" style={{ color: colors.onSurface }}>
          {t("importExport.s3QueueTitle", { count: status.openCount })}
        </Text>
        <RetryButton status={status} onPress={editor.onRetry} testID="s3-retry" />
      </View>
      <ErrorText text={status.archiveNotKept} />
      <QueueList status={status} maxHeight={360} maxErrorLines={3} />
      <AppSnackbar visible={snackbar !== ""} onDismiss={editor.dismissSnackbar}>
        {snackbar}
      </AppSnackbar>
    </FormCard>
  );
}

const styles = StyleSheet.create({
  save: { alignSelf: "flex-start" },
  queueTitle: { flexDirection: "row", flexWrap: "wrap", alignItems: "center", justifyContent: "space-between", gap: 8 },
});
