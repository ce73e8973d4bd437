import { useEffect } from "react";
import { StyleSheet, View } from "react-native";
import { NotSetUp } from "../shell/not-set-up";

/** What the app bar may ask of the sales screen. */
export interface PosBodyApi {
  openReconciliationHistory: () => void;
  startCashDeposit: () => void;
  startCashWithdrawal: () => void;
}

export interface PosBodyProps {
  /** Called with null when the body goes. */
  onBodyApi: (api: PosBodyApi | null) => void;
  /** A checkout run is in flight. */
  onPaymentActiveChange: (isActive: boolean) => void;
}

export function PosBody({ onPaymentActiveChange }: PosBodyProps) {
  useEffect(() => onPaymentActiveChange(false), [onPaymentActiveChange]);
  return (
    <View style={styles.body}>
      <NotSetUp />
    </View>
  );
}

const styles = StyleSheet.create({ body: { flex: 1, alignItems: "center", justifyContent: "center" } });
