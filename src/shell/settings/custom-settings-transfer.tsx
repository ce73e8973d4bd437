/*
 * Shows the download, upload and edit buttons the caller asks for and runs their file actions.
 * Each action goes through `run`, which marks its button as busy, waits, and shows either the
 * returned message or the failure. While one is busy the others are disabled, including the edit
 * button, which opens something at once and needs no waiting state.
 */
import { use, useState } from "react";
import { StyleSheet, View } from "react-native";
import { errorMessage } from "../../base/values";
import { LocaleContext } from "../../i18n/providers";
import { SETTINGS_FILE_PICK_CANCELLED } from "../../platform/settings-file";
import { Button, type ButtonProps } from "../../widgets/kit";
import { useMessage } from "../../widgets/use-message";

/** Resolves to the message to show. */
type FileAction = () => Promise<string>;

export interface CustomSettingsTransferProps {
  /** The last part of the test ids. */
  id: string;
  /** Downloads of built-in templates. */
  items?: readonly { key: string; label: string; onDownload: FileAction }[];
  /**
   * Left out, its button isn't drawn; the same holds for `onUpload` and `onEdit`.
   */
  onDownload?: FileAction;
  onUpload?: FileAction;
  /**
   * Used only together with `onUpload`.
   */
  uploadLabel?: string;
  onEdit?: () => void;
}

/** The file buttons of a custom language or theme; one action runs at a time. */
export function CustomSettingsTransfer(props: CustomSettingsTransferProps) {
  const { id, items = [], onDownload, onUpload, uploadLabel, onEdit } = props;
  const { t } = use(LocaleContext);
  // The empty string means idle, so a button's key must not be empty. Keys must also differ from
  // each other, or two buttons would show as loading together.
  const [busyKey, setBusyKey] = useState("");
  const [showMessage, snackbar] = useMessage();

  // Never rejects for a failed action: the failure becomes a message, with the text of
  // `failureKey` as the one to fall back on.
  const run = async (key: string, action: FileAction, failureKey: string) => {
    setBusyKey(key);
    try {
      showMessage(await action());
    } catch (error) {
      // Closing the file picker arrives as an error with this code. The user chose that, so no
      // message appears.
      if ((error as { code?: string }).code !== SETTINGS_FILE_PICK_CANCELLED) {
        showMessage(errorMessage(error, t(failureKey)));
      }
    } finally {
      // Runs after success, failure and cancelling alike; without it the buttons would stay
      // disabled.
      setBusyKey("");
    }
  };
  // The key serves twice: compared with `busyKey` it puts the loading sign on one button, while
  // any busy key disables them all.
  const buttonProps = (key: string, action: FileAction, failureKey: string) =>
    ({
      compact: true,
      loading: busyKey === key,
      disabled: busyKey !== "",
      onPress: () => run(key, action, failureKey),
    }) satisfies Partial<ButtonProps>;

  return (
    <View style={styles.strip}>
      {items.map((item) => (
        <Button
          {...buttonProps(item.key, item.onDownload, "customSettings.downloadFailed")}
          key={item.key}
          mode="outlined"
          icon="download"
          testID={`custom-download-${item.key}`}
        >
          {item.label}
        </Button>
      ))}
      {onDownload && (
        <Button
          {...buttonProps("download-custom", onDownload, "customSettings.downloadFailed")}
          mode="outlined"
          icon="download"
          testID={`custom-download-current-${id}`}
        >
          {t("customSettings.downloadCustomButton")}
        </Button>
      )}
      {onUpload && (
        <Button
          {...buttonProps("upload", onUpload, "customSettings.uploadFailed")}
          mode="contained-tonal"
          icon="upload"
          testID={`custom-upload-${id}`}
        >
          {uploadLabel}
        </Button>
      )}
      {onEdit && (
        <Button
          compact
          mode="outlined"
          icon="pencil-outline"
          disabled={busyKey !== ""}
          onPress={onEdit}
          testID={`custom-edit-${id}`}
        >
          {t("customSettings.startEditing")}
        </Button>
      )}
      {snackbar}
    </View>
  );
}

const styles = StyleSheet.create({
  strip: { flexDirection: "row", flexWrap: "wrap", gap: 8, marginBottom: 8 },
});
