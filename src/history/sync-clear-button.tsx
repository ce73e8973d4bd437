/*
 * A button that clears the catalog, at once if no receipt waits to be sent and otherwise after a
 * question. ask counts the waiting receipts and either calls clear or opens the dialog, whose red
 * button calls the same clear.
 */
import { use, useState } from "react";
import { StyleSheet } from "react-native";
import { LocaleContext } from "../i18n/providers";
import { AppDialog } from "../shell/widgets/app-dialog";
import { AppDialogTitle } from "../shell/widgets/app-dialog-title";
import { Button, DialogActions, Text, useAppTheme } from "../shell/widgets/kit";
import { clearCatalog, countUnsentReceipts, getServerName } from "../sync/service";

/** Empties the catalog and forgets the shop. Receipts that wait stay, so people are told who will get them. */
export function SyncClearButton({ disabled }: { disabled: boolean }) {
  const { t } = use(LocaleContext);
  const { colors } = useAppTheme();
  // Also says whether the dialog is open: above 0 it shows, and setting it to 0 closes it.
  const [unsentCount, setUnsentCount] = useState(0);
  // Read in each drawing. Without a name the dialog speaks of the next server instead.
  const server = getServerName();
  // The dialog closes before the clearing has ended. The empty catch keeps a failure from becoming
  // an unhandled rejection.
  const clear = () => {
    setUnsentCount(0);
    clearCatalog().catch(() => {});
  };
  // Counted at the press, so the number is current: 0 clears straight away, 3 opens the dialog
  // with 3.
  const ask = () => {
    const count = countUnsentReceipts();
    if (count > 0) setUnsentCount(count);
    else clear();
  };
  return (
    <>
      <Button mode="outlined" textColor={colors.error} disabled={disabled} onPress={ask} testID="sync-status-clear">
        {t("syncStatus.clear")}
      </Button>
      <AppDialog
        visible={unsentCount > 0}
        showClose={false}
        onDismiss={() => setUnsentCount(0)}
        style={styles.dialog}
        testID="dialog-sync-clear"
      >
        <AppDialogTitle icon="receipt-text-outline">{t("syncStatus.unsent.title")}</AppDialogTitle>
        <Text style={styles.text}>{t("syncStatus.unsent.count", { count: unsentCount })}</Text>
        <Text style={styles.text}>
          {server ? t("syncStatus.unsent.toServer", { server }) : t("syncStatus.unsent.toNextServer")}
        </Text>
        <DialogActions>
          <Button onPress={() => setUnsentCount(0)}>{t("common.cancel")}</Button>
          <Button
            mode="contained"
            buttonColor={colors.error}
            textColor={colors.onError}
            onPress={clear}
            testID="sync-clear-confirm"
          >
            {t("syncStatus.clear")}
          </Button>
        </DialogActions>
      </AppDialog>
    </>
  );
}

/**
 * overflowWrap lets a long server name break at any point instead of running out of the dialog. It
 * is a web style, hence the cast to object.
 */
const styles = StyleSheet.create({
  dialog: { maxWidth: 480 },
  text: { paddingHorizontal: 24, paddingBottom: 8, overflowWrap: "anywhere" } as object,
});
