/*
 * Lays out the app bar of the sales screen: settings button and location name at the start, then
 * the status actions in a fixed order. Little passes through here: the two cash movements go on to
 * the reconciliation action, and the sign of an active payment to the payment terminal's. The
 * location name is read from the settings into local state and read again on a refresh or on
 * focus.
 */
import { use, useEffect, useState } from "react";
import { StyleSheet, View } from "react-native";
import { BackupStatusAction } from "../backup/screens/backup-status-action";
import { CustomerDisplayAction } from "../customer-display/screens/customer-display-action";
import { ReconciliationAction } from "../history/reconciliation-action";
import { LocaleContext } from "../i18n/providers";
import { onUiRefresh } from "../i18n/ui-refresh";
import { PaymentTerminalAction } from "../payments/screens/payment-terminal-action";
import { PrinterStatusAction } from "../printing/screens/printer-status-action";
import { getBaseInfoSettings } from "../storage/settings/base-info";
import { SyncStatusAction } from "../sync/screens/sync-status-action";
import { TseStatusAction } from "../tse/screens/tse-status-action";
import { navigateToSettings } from "../widgets/admin-gate";
import { PosAppBarShell } from "../widgets/app-bar";
import { Text, useAppTheme } from "../widgets/kit";
import type { ScreenNavigation } from "../widgets/navigation";
import { POS_ICON_ACTION_BOX, PosAppBarAction } from "../widgets/pos-app-bar-action";
import { AdminStatusAction } from "./admin-status-action";

export interface PosAppBarProps {
  /**
   * Used here for its focus event alone; the settings button goes through the admin gate's
   * function instead.
   */
  navigation: ScreenNavigation;
  onCashDeposit: () => void;
  onCashWithdrawal: () => void;
  paymentActive?: boolean;
}

export function PosAppBar({ navigation, onCashDeposit, onCashWithdrawal, paymentActive = false }: PosAppBarProps) {
  const { colors } = useAppTheme();
  const { t } = use(LocaleContext);
  const locationName = useLocationName(navigation);
  return (
    <PosAppBarShell>
      <View style={styles.start}>
        <PosAppBarAction
          icon="cog"
          accessibilityLabel={t("pos.settings")}
          testID="pos-settings"
          onPress={() => navigateToSettings()}
        />
        {locationName !== "" && (
          <Text variant="titleLarge" numberOfLines={1} style={[styles.location, { color: colors.onSurfaceVariant }]}>
            {locationName}
          </Text>
        )}
      </View>
      <TseStatusAction />
      <PrinterStatusAction />
      <BackupStatusAction />
      <CustomerDisplayAction />
      <ReconciliationAction onCashDeposit={onCashDeposit} onCashWithdrawal={onCashWithdrawal} />
      <PaymentTerminalAction paymentActive={paymentActive} />
      <SyncStatusAction />
      <AdminStatusAction />
    </PosAppBarShell>
  );
}

/**
 * Trimmed, so that a name of blanks alone becomes "" and the bar leaves the text out; " Nord "
 * gives "Nord".
 */
const readLocationName = () => getBaseInfoSettings().locationName.trim();

/** Follows a name that the settings screen, an import or a reset has changed. */
function useLocationName({ addListener }: ScreenNavigation): string {
  const [locationName, setLocationName] = useState(readLocationName);
  // Two signals are needed. This screen stays mounted beneath the settings, so coming back does
  // not read the name anew without the focus event; the refresh covers changes that happen while
  // no focus moves.
  useEffect(() => {
    // Setting an equal string draws nothing new, so a reload without a change costs little more
    // than the read.
    const reload = () => setLocationName(readLocationName());
    const unsubscribes = [onUiRefresh(reload), addListener("focus", reload)];
    return () => {
      // Both must go together, or the one left would keep calling into a bar that is gone.
      for (const unsubscribe of unsubscribes) unsubscribe();
    };
  }, [addListener]);
  return locationName;
}

/**
 * The name's line is as high as the row, so once it wraps, it lies wholly below the fixed height
 * and is cut off instead of showing in part.
 */
const styles = StyleSheet.create({
  // Where less than the name's least width is left, the name wraps out of sight.
  start: {
    flex: 1,
    minWidth: 40,
    height: POS_ICON_ACTION_BOX,
    flexDirection: "row",
    flexWrap: "wrap",
    alignItems: "center",
    columnGap: 4,
    overflow: "hidden",
  },
  location: { flex: 1, minWidth: 80, lineHeight: POS_ICON_ACTION_BOX },
});
