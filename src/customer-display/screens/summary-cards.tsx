/*
 * Shows the sums beside the receipt: one card for what is to pay, one for a cash payment. Both are
 * drawn from their props alone and keep no state. TotalsCard takes its figures from the receipt
 * snapshot, CashCard from the checkout, including the total, so the two agree only as far as their
 * sources do.
 */
import { use } from "react";
import { formatMoney, formatNumber } from "../../i18n";
import { LocaleContext } from "../../i18n/providers";
import type { CustomerDisplayCheckoutState, CustomerDisplayReceiptSnapshot } from "../../storage/app-state";
import { Icon } from "../../widgets/kit";
import { Figure } from "./figure";

export interface TotalsCardProps {
  receipt: CustomerDisplayReceiptSnapshot;
  currency: string;
}

export function TotalsCard({ receipt, currency }: TotalsCardProps) {
  const { t } = use(LocaleContext);
  const { lines, taxes, total, rebateSaved, rebatePct } = receipt;
  // Returned goods count as pieces too, so quantities 2 and -1 make 3. Rounding to three decimals
  // removes binary remainders: 0.1 + 0.2 gives 0.30000000000000004 and is shown as 0.3. It also
  // lets the comparison with 1 below hold for weights that add up to one.
  const count = Math.round(lines.reduce((sum, { qty }) => sum + Math.abs(qty), 0) * 1000) / 1000;
  const money = (amount: number) => formatMoney(amount, { currency });
  const pct = formatNumber(rebatePct, { minimumFractionDigits: 0 });
  return (
    <div className="totals summary-card">
      <div className="meta">
        <span>{count === 1 ? t("customerDisplay.itemsCountSingle") : t("customerDisplay.itemsCount", { count })}</span>
        {rebateSaved > 0 && (
          <span className="saved">{t("receipt.savedWithRebate", { amount: money(rebateSaved), pct })}</span>
        )}
      </div>
      <div className="taxes">
        {taxes.map(({ rate, amount }) => (
          <div key={rate}>{t("receipt.vat", { rate, amount: money(amount) })}</div>
        ))}
      </div>
      <div className="due">
        <span className="label">{t("customerDisplay.totalLabel")}</span>
        <Figure text={money(total)} className={total < 0 ? "negative" : ""} testID="display-total" />
      </div>
    </div>
  );
}

export interface CashCardProps {
  /**
   * Narrowed to cash, so the caller has to check the mode before it can pass a checkout.
   */
  checkout: Extract<CustomerDisplayCheckoutState, { mode: "cash" }>;
  currency: string;
}

export function CashCard({ checkout, currency }: CashCardProps) {
  const { t } = use(LocaleContext);
  // A change of null is shown as a dash; zero is a real amount and is shown as money.
  const { total, amountGiven, change } = checkout;
  const money = (amount: number) => formatMoney(amount, { currency });
  return (
    <div className="cash summary-card">
      <div className="title">
        <Icon name="cash" size={28} />
        {t("customerDisplay.cashPaymentTitle")}
      </div>
      <div className="entry">
        <span>{t("cash.totalDue")}</span>
        <span>{money(total)}</span>
      </div>
      <div className="given entry">
        <span>{t("cash.cashGiven")}</span>
        <span>{money(amountGiven)}</span>
      </div>
      <div className="due">
        <span className="label">{t("cash.change")}</span>
        <Figure text={change === null ? "—" : money(change)} testID="display-change" />
      </div>
    </div>
  );
}
