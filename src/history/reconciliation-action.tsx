import { use } from "react";
import { LocaleContext } from "../i18n/providers";
import { NotSetUpAction } from "../shell/not-set-up";

export interface ReconciliationActionProps {
  onCashDeposit: () => void;
  onCashWithdrawal: () => void;
}

export function ReconciliationAction(_props: ReconciliationActionProps) {
  const { t } = use(LocaleContext);
  return <NotSetUpAction icon="scale-balance" title={t("pos.dailyReconciliation")} testID="pos-reconciliation" />;
}
