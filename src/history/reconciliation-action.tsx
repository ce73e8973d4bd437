import { use } from "react";
import { StyleSheet, View } from "react-native";
import { LocaleContext } from "../i18n/providers";
import { Button } from "../shell/widgets/kit";
import { NotSetUpAction } from "../shell/widgets/not-set-up";

export interface ReconciliationActionProps {
  onCashDeposit: () => void;
  onCashWithdrawal: () => void;
}

export function ReconciliationAction({ onCashDeposit, onCashWithdrawal }: ReconciliationActionProps) {
  const { t } = use(LocaleContext);
  return (
    <NotSetUpAction
      icon="scale-balance"
      title={t("pos.dailyReconciliation")}
      testID="pos-reconciliation"
      dialogName="recon"
      renderActions={(close) => {
        const closeAnd = (start: () => void) => () => {
          close();
          start();
        };
        return (
          <View style={styles.actions}>
            <Button mode="outlined" icon="cash-minus" onPress={closeAnd(onCashWithdrawal)} testID="cash-withdrawal">
              {t("recon.withdrawalAction")}
            </Button>
            <Button mode="outlined" icon="cash-plus" onPress={closeAnd(onCashDeposit)} testID="cash-deposit">
              {t("recon.depositAction")}
            </Button>
          </View>
        );
      }}
    />
  );
}

const styles = StyleSheet.create({ actions: { flexDirection: "row", flexWrap: "wrap", gap: 8 } });
