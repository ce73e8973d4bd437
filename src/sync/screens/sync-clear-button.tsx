/*
 * Offers a button that clears the catalog, at once if no receipts wait and otherwise after a
 * confirmation. One number, the count of waiting receipts, carries the whole state: above zero the
 * dialog is open.
 */
import { use, useState } from "react";
import { LocaleContext } from "../../i18n/providers";
import { countUnsyncedPaidReceipts, listPendingReceiptIds } from "../../sales/receipt-queries";
import { ConfirmDialog } from "../../widgets/confirm-dialog";
import { Button, useAppTheme } from "../../widgets/kit";
import { clearCatalog, getServerName } from "../service";

/** Empties the catalog and forgets the shop. Receipts that wait stay, so people are told who will get them. */
export function SyncClearButton({ disabled }: { disabled: boolean }) {
  const { t } = use(LocaleContext);
  const { colors } = useAppTheme();
  const [unsentCount, setUnsentCount] = useState(0);
  const server = getServerName();
  // Resetting the count closes the dialog before the clearing starts. A failure is swallowed here,
  // so the button itself reports nothing.
  const clear = () => {
    setUnsentCount(0);
    clearCatalog().catch(() => {});
  };
  // Counts at the moment of the press, not while rendering, so a receipt added since the last
  // render is included. With 2 unsent and 1 pending, the dialog speaks of 3.
  const ask = () => {
    // A customer whose card payment is still open may have paid just now.
    const count = countUnsyncedPaidReceipts() + listPendingReceiptIds().length;
    if (count > 0) setUnsentCount(count);
    else clear();
  };
  return (
    <>
      <Button mode="outlined" textColor={colors.error} disabled={disabled} onPress={ask} testID="sync-status-clear">
        {t("syncStatus.clear")}
      </Button>
      <ConfirmDialog
        visible={unsentCount > 0}
        onAnswer={(isConfirmed) => (isConfirmed ? clear() : setUnsentCount(0))}
        icon="receipt-text-outline"
        title={t("syncStatus.unsent.title")}
        paragraphs={[
          t("syncStatus.unsent.count", { count: unsentCount }),
          server ? t("syncStatus.unsent.toServer", { server }) : t("syncStatus.unsent.toNextServer"),
        ]}
        confirmLabel={t("syncStatus.clear")}
        testID="dialog-sync-clear"
        confirmTestID="sync-clear-confirm"
      />
    </>
  );
}
