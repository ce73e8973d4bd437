/*
 * Joins the app bar and the body of the sales screen, which are siblings and reach each other
 * through here. The body hands up its functions for the bar's cash buttons and reports when a
 * payment is active.
 */
import { useRef, useState } from "react";
import { StyleSheet, View } from "react-native";
import { PosBody, type PosBodyApi } from "../pos/pos-body";
import { useAppTheme } from "../widgets/kit";
import type { ScreenProps } from "./navigation";
import { PosAppBar } from "./pos-app-bar";

/** The frame of the sales screen: the app bar's cash movements start in the body, which owns the receipts. */
export function PosScreen({ navigation }: ScreenProps) {
  const { colors } = useAppTheme();
  // State, unlike the body's functions, because the bar must be drawn again when it changes.
  const [paymentActive, setPaymentActive] = useState(false);
  const body = useRef<PosBodyApi>(null);
  // Made once, so the children get the same functions at every render. They look into the ref when
  // pressed; while it holds null, a press does nothing.
  const [relays] = useState(() => ({
    onBodyApi: (api: PosBodyApi | null) => {
      body.current = api;
    },
    startCashDeposit: () => body.current?.startCashDeposit(),
    startCashWithdrawal: () => body.current?.startCashWithdrawal(),
  }));

  return (
    <View style={[styles.screen, { backgroundColor: colors.background }]}>
      <PosAppBar
        navigation={navigation}
        onCashDeposit={relays.startCashDeposit}
        onCashWithdrawal={relays.startCashWithdrawal}
        paymentActive={paymentActive}
      />
      <View role="main" style={styles.body}>
        <PosBody navigation={navigation} onBodyApi={relays.onBodyApi} onPaymentActiveChange={setPaymentActive} />
      </View>
    </View>
  );
}

const styles = StyleSheet.create({ screen: { flex: 1, overflow: "hidden" }, body: { flex: 1, minHeight: 0 } });
