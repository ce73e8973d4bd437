/*
 * Reads settings from a QR code, by camera or from a file, and applies the groups the user keeps.
 * The dialog has two steps, told apart by whether the draft's `settings` are still null: first the
 * sources, then the group checks beside a preview of the keys. `QrImportDraft` does the reading
 * and storing; `OpenDialog` renders its state and passes the applied keys to the caller.
 */
import { use } from "react";
import { StyleSheet, View } from "react-native";
import { LocaleContext } from "../../i18n/providers";
import { ErrorText } from "../../widgets/error-text";
import { Button, Text } from "../../widgets/kit";
import { useStateHolder } from "../../widgets/use-state-holder";
import { describeOwnSettings, isQrScanAvailable, QrImportDraft } from "../transfer/qr-import-draft";
import { SettingsQrGroupChecks } from "./qr-group-checks";
import { SettingsKeyList } from "./settings-key-list";
import { TwoColumnDialog } from "./two-column-dialog";

export interface SettingsQrImportDialogProps {
  visible: boolean;
  onDismiss: () => void;
  onImported: (keys: readonly string[]) => void;
}

/** Every opening starts with nothing loaded. */
export function SettingsQrImportDialog({ visible, ...props }: SettingsQrImportDialogProps) {
  // Each opening mounts a new inner dialog with a new draft, so settings loaded earlier can't be
  // applied by a later opening.
  return visible ? <OpenDialog {...props} /> : null;
}

function OpenDialog({ onDismiss, onImported }: Omit<SettingsQrImportDialogProps, "visible">) {
  const { t } = use(LocaleContext);
  const [draft, state] = useStateHolder(() => new QrImportDraft());
  // This flag switches the left side, the presence of the right column and the width in landscape,
  // which grows from 480 to 760 once there are two columns to hold.
  const isLoaded = state.settings !== null;
  // Follows the chosen groups, so the notice changes with each tick; an empty text leaves the
  // element out.
  const ownSettings = describeOwnSettings(state.groups);
  const apply = () => {
    const keys = draft.apply();
    // Without keys nothing counts as imported: the dialog stays open and `onImported` isn't
    // called. Otherwise the caller gets the keys before the dialog is dismissed.
    if (!keys) return;
    onImported(keys);
    onDismiss();
  };
  return (
    <TwoColumnDialog
      visible
      onDismiss={onDismiss}
      icon="qrcode-scan"
      title={t("importExport.qrImportTitle")}
      widths={{ portrait: 480, landscape: isLoaded ? 760 : 480 }}
      testID="dialog-settings-qr-import"
      left={
        isLoaded ? (
          <>
            <SettingsQrGroupChecks
              title={t("importExport.qrGroupsImportTitle")}
              groups={state.groups}
              availableGroups={state.availableGroups}
              onChange={draft.chooseGroups}
            />
            {ownSettings !== "" && (
              <Text role="status" variant="bodyMedium" testID="settings-qr-own">
                {ownSettings}
              </Text>
            )}
            {state.groups.includes("sumup") && (
              <Text role="status" variant="bodyMedium" testID="settings-qr-sumup">
                {t("importExport.qrSumUpSteps")}
              </Text>
            )}
            <ErrorText text={state.error} />
          </>
        ) : (
          <>
            <Text variant="bodyMedium">{t("importExport.qrImportDescription")}</Text>
            <Sources draft={draft} isBusy={state.busy} />
            <ErrorText text={state.error} />
          </>
        )
      }
      right={
        isLoaded && (
          <SettingsKeyList
            title={t("importExport.qrFieldsToImport", { count: state.previewKeys.length })}
            keys={state.previewKeys}
          />
        )
      }
      actions={
        <Button disabled={state.previewKeys.length === 0} onPress={apply} testID="settings-qr-apply">
          {t("importExport.qrApplyButton")}
        </Button>
      }
    />
  );
}

/**
 * Both buttons share one busy flag, so a scan locks the file button and the other way round; both
 * then show progress. Where scanning isn't available, the file is the only source offered.
 */
function Sources({ draft, isBusy }: { draft: QrImportDraft; isBusy: boolean }) {
  const { t } = use(LocaleContext);
  return (
    <View style={styles.sources}>
      {isQrScanAvailable() && (
        <Button
          mode="contained"
          icon="camera"
          loading={isBusy}
          disabled={isBusy}
          onPress={draft.onScan}
          testID="settings-qr-scan"
        >
          {t("importExport.qrScanButton")}
        </Button>
      )}
      <Button
        mode="outlined"
        icon="upload"
        loading={isBusy}
        disabled={isBusy}
        onPress={draft.onPickFile}
        testID="settings-qr-file"
      >
        {t("importExport.qrFileButton")}
      </Button>
    </View>
  );
}

const styles = StyleSheet.create({ sources: { gap: 8 } });
