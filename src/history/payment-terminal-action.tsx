/*
 * Draws the payment terminal's button as a NotSetUpAction that names the "sumup" section, whether
 * or not a payment is active.
 */
import { use } from "react";
import { LocaleContext } from "../i18n/providers";
import { NotSetUpAction } from "../shell/widgets/not-set-up";

export function PaymentTerminalAction(_props: { paymentActive?: boolean }) {
  const { t } = use(LocaleContext);
  return (
    <NotSetUpAction
      icon="credit-card-off-outline"
      title={t("paymentTerminal.title")}
      testID="pos-payment-terminal"
      section="sumup"
    />
  );
}
