/*
 * Puts a confirmation dialog between the press on a disconnect button and the caller's action. The
 * button only opens the dialog; onDisconnect runs solely after a confirming answer. Progress and
 * blocking come from the caller through isRunning and disabled.
 */
import { use, useState } from "react";
import { LocaleContext } from "../../i18n/providers";
import { ConfirmDialog } from "../../widgets/confirm-dialog";
import { Button, useAppTheme } from "../../widgets/kit";

export interface DisconnectButtonProps {
  label: string;
  isRunning: boolean;
  disabled: boolean;
  onDisconnect: () => void;
  testID: string;
}

/** Without its TSE the till can't sell, so one press is not enough. */
export function DisconnectButton({ label, isRunning, disabled, onDisconnect, testID }: DisconnectButtonProps) {
  const { t } = use(LocaleContext);
  const { colors } = useAppTheme();
  const [isConfirming, setIsConfirming] = useState(false);
  return (
    <>
      <Button
        mode="outlined"
        icon="link-off"
        textColor={colors.error}
        loading={isRunning}
        disabled={disabled}
        onPress={() => setIsConfirming(true)}
        testID={testID}
      >
        {label}
      </Button>
      <ConfirmDialog
        visible={isConfirming}
        onAnswer={(isConfirmed) => {
          // Closes on either answer and before the action starts, so the dialog doesn't stay open
          // while disconnecting runs; from then on the button's spinner shows the progress.
          setIsConfirming(false);
          if (isConfirmed) onDisconnect();
        }}
        icon="link-off"
        title={t("tse.disconnectConfirmTitle")}
        paragraphs={[t("tse.disconnectConfirmMessage")]}
        confirmLabel={label}
        testID="dialog-tse-disconnect"
        confirmTestID="tse-disconnect-confirm"
      />
    </>
  );
}
