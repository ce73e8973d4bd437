/*
 * Lets the user choose settings groups and shows them as a QR code to print or share. The choice
 * goes to a `QrExportDraft`, whose state brings back the payload, the included keys and the
 * messages; this code only lays them out in a `TwoColumnDialog`. Errors about the code itself
 * stand above the key list, the outcome of printing or sharing below it.
 */
import { use } from "react";
import { LocaleContext } from "../../i18n/providers";
import { useIsPrinterAvailable } from "../../printing/use-printer-available";
import { ErrorText } from "../../widgets/error-text";
import { Button, Text, useAppTheme } from "../../widgets/kit";
import { useStateHolder } from "../../widgets/use-state-holder";
import { QrExportDraft } from "../transfer/qr-export-draft";
import { QrCodeImage } from "./qr-code-image";
import { SettingsQrGroupChecks } from "./qr-group-checks";
import { SettingsKeyList } from "./settings-key-list";
import { TwoColumnDialog } from "./two-column-dialog";

export interface SettingsQrExportDialogProps {
  visible: boolean;
  onDismiss: () => void;
}

/** Every opening starts with all groups. */
export function SettingsQrExportDialog({ visible, onDismiss }: SettingsQrExportDialogProps) {
  // Unmounting the inner dialog, instead of passing `visible` on, throws its draft away, so an
  // earlier choice or message can't show up at the next opening.
  return visible ? <OpenDialog onDismiss={onDismiss} /> : null;
}

function OpenDialog({ onDismiss }: Pick<SettingsQrExportDialogProps, "onDismiss">) {
  const { t } = use(LocaleContext);
  const { colors } = useAppTheme();
  // Without a printer the print button is left out entirely, not just locked, and sharing remains.
  const isPrinterAvailable = useIsPrinterAvailable();
  const [draft, state] = useStateHolder(() => new QrExportDraft());
  // Both actions need a payload and exclude each other: while one runs, the other is locked too,
  // but only the running one shows progress. An empty payload also takes away the right column,
  // since `right` is then `false`.
  const isIdle = state.payloadText !== "" && !state.printing && !state.sharing;
  return (
    <TwoColumnDialog
      visible
      onDismiss={onDismiss}
      icon="qrcode"
      title={t("importExport.qrExportTitle")}
      widths={{ portrait: 640, landscape: 1000 }}
      testID="dialog-settings-qr-export"
      left={
        <>
          <Text variant="bodyMedium">{t("importExport.qrExportDescription")}</Text>
          <SettingsQrGroupChecks groups={state.groups} onChange={draft.chooseGroups} />
          <ErrorText text={state.error} />
          <SettingsKeyList title={t("importExport.qrFieldsIncluded", { count: state.keys.length })} keys={state.keys} />
          <ErrorText text={state.actionError} />
          {state.actionSuccess !== "" && (
            <Text role="status" selectable style={{ color: colors.onPrimaryContainer }}>
              {state.actionSuccess}
            </Text>
          )}
        </>
      }
      right={state.payloadText !== "" && <QrCodeImage value={state.payloadText} caption={draft.getCaption()} />}
      actions={
        <>
          {isPrinterAvailable && (
            <Button
              icon="printer"
              loading={state.printing}
              disabled={!isIdle}
              onPress={draft.onPrint}
              testID="settings-qr-print"
            >
              {t("importExport.qrPrintButton")}
            </Button>
          )}
          <Button
            icon="share-variant"
            loading={state.sharing}
            disabled={!isIdle}
            onPress={draft.onShare}
            testID="settings-qr-share"
          >
            {t("importExport.qrShareButton")}
          </Button>
        </>
      }
    />
  );
}
