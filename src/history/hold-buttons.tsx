/*
 * Two buttons for a receipt, one to restart the TSE and one to return the receipt, both drawn by
 * ArmedHoldTile. They hold no state of their own: the tile gets an idle and an armed label, and
 * the caller's callback goes in as its onConfirm.
 */
import { use } from "react";
import { LocaleContext } from "../i18n/providers";
import { ArmedHoldTile } from "../tiles/armed-hold-tile";

export interface RestartTseButtonProps {
  receiptId: string;
  onRestart: () => void;
  disabled?: boolean;
}

export function RestartTseButton({ receiptId, onRestart, disabled = false }: RestartTseButtonProps) {
  const { t } = use(LocaleContext);
  // The receipt's id is the resetKey, so the key changes with the receipt but not when the same
  // one is redrawn.
  return (
    <ArmedHoldTile
      testID="receipt-restart-tse"
      icon="shield-refresh"
      idleLabel={t("receipt.restartTse", "Restart TSE")}
      armedLabel={t("receipt.tapToRestartTse", "Tap to restart TSE")}
      resetKey={receiptId}
      disabled={disabled}
      onConfirm={onRestart}
    />
  );
}

export interface ReturnReceiptButtonProps {
  receiptId: string;
  onReturn: () => void;
  disabled?: boolean;
}

export function ReturnReceiptButton({ receiptId, onReturn, disabled = false }: ReturnReceiptButtonProps) {
  const { t } = use(LocaleContext);
  return (
    <ArmedHoldTile
      testID="receipt-return"
      icon="backup-restore"
      idleLabel={t("receipt.return", "Return")}
      armedLabel={t("receipt.tapToReturn", "Tap to return")}
      resetKey={receiptId}
      disabled={disabled}
      onConfirm={onReturn}
    />
  );
}
