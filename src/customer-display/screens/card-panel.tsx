/*
 * Shows customers the card payment step: the total, what rounding has added so far and, if the
 * checkout allows it, buttons to round up, add a coin or take the rounding back. The total comes
 * ready from the checkout, while the rounding figures are worked out here from the receipt's
 * lines. A press changes nothing in this panel. It goes out as an action with the receipt's id,
 * and the panel shows a new sum only when it is given a new checkout or receipt.
 */
import { type ReactNode, use } from "react";
import { formatMoney } from "../../i18n";
import { LocaleContext } from "../../i18n/providers";
import { resolveReceiptCurrency } from "../../sales/receipt-lifecycle";
import {
  getSmoothTotalAmount,
  hasSmoothTotalLine,
  SMOOTH_COIN_AMOUNTS,
  SMOOTH_TOTAL_LINE_NAME,
  smoothRoundUpDeltaCents,
} from "../../sales/smoothing";
import type { ReceiptLine } from "../../sales/types";
import type { CustomerDisplayCheckoutState, CustomerDisplayReceiptSnapshot } from "../../storage/app-state";
import { PressArea } from "../../tiles/press-area";
import { Icon, type IconName } from "../../widgets/kit";
import { sendCustomerDisplayAction } from "../service";
import { Figure } from "./figure";
import { SumUpLogo } from "./sumup-logo";
import "./card-panel.css";

export interface CardPanelProps {
  /**
   * Only the card variant of the checkout fits here, so a caller has to check the mode before it
   * renders the panel.
   */
  checkout: Extract<CustomerDisplayCheckoutState, { mode: "card" }>;
  receipt: CustomerDisplayReceiptSnapshot | null;
}

/** What the card will pay, and the offer to make it a round sum. */
export function CardPanel({ checkout, receipt }: CardPanelProps) {
  const { t } = use(LocaleContext);
  // An empty currency is passed over just like a missing one: first the checkout's, then the
  // receipt's, then the till's own.
  const currency = checkout.currency || receipt?.currency || resolveReceiptCurrency();
  // Without a receipt the rounding rules get an empty list of lines, so the panel can still show
  // the checkout's total.
  const working = { lines: receipt?.lines.map(toReceiptLine) ?? [] };
  const isSmoothed = hasSmoothTotalLine(working);
  // Worked out on every render, but put on screen only when a smoothing line exists. Otherwise a
  // non-breaking space holds the place, so the line is not left without text.
  const smoothing = formatMoney(getSmoothTotalAmount(working), { currency });
  return (
    <div className="card-panel" data-testid="display-card">
      <div className="panel">
        <SumUpLogo large />
        <Figure text={formatMoney(checkout.total, { currency })} testID="display-card-total" />
        <div className={isSmoothed ? "smoothing" : "empty smoothing"} aria-hidden={!isSmoothed}>
          {isSmoothed ? `${SMOOTH_TOTAL_LINE_NAME}: +${smoothing}` : "\u00a0"}
        </div>
        {checkout.canModifyTotal && (
          <SmoothingControls
            receiptId={checkout.receiptId || receipt?.id || ""}
            currency={currency}
            canRoundUp={smoothRoundUpDeltaCents(working) > 0}
            canReset={isSmoothed}
          />
        )}
        {checkout.processing && (
          <div className="prompt">
            <Icon name="contactless-payment" size={32} />
            {t("customerDisplay.tapCardOnReader")}
          </div>
        )}
      </div>
    </div>
  );
}

/** The till's own rules tell what rounding up would do: they count from the price before the rebate. */
function toReceiptLine(line: CustomerDisplayReceiptSnapshot["lines"][number]): ReceiptLine {
  // A line with basePrice 5 and unitPrice 4 counts as 5 here. One without a basePrice counts with
  // its unitPrice, and one with neither counts as 0. The empty texts fill fields that the snapshot
  // may lack and ReceiptLine wants.
  return { ...line, price: line.basePrice ?? line.unitPrice ?? 0, sku: line.sku ?? "", imghash: line.imghash ?? "" };
}

interface SmoothingControlsProps {
  receiptId: string;
  currency: string;
  /**
   * True when rounding up would still add at least a cent; on a sum that is already round the
   * button is disabled.
   */
  canRoundUp: boolean;
  canReset: boolean;
}

/**
 * The coins stay pressable at all times, while rounding up and resetting follow the two flags. A
 * coin's face is written in cents below 1 and in euros from 1 on: 0.5 reads 50c and 2 reads 2€.
 * The amount after the plus sign is formatted in the receipt's currency.
 */
function SmoothingControls({ receiptId, currency, canRoundUp, canReset }: SmoothingControlsProps) {
  const { t } = use(LocaleContext);
  return (
    <>
      <Choice
        icon="arrow-up-bold-circle-outline"
        className="round-up"
        disabled={!canRoundUp}
        onPress={() => sendCustomerDisplayAction("smooth_total_round_up", { receiptId })}
        testID="display-round-up"
      >
        {t("customerDisplay.roundUpFullEuro")}
      </Choice>
      <div className="coins">
        {SMOOTH_COIN_AMOUNTS.map((amount) => (
          <Choice
            key={amount}
            className="coin-choice"
            onPress={() => sendCustomerDisplayAction("smooth_total_add_coin", { receiptId, amount })}
            testID={`display-coin-${amount}`}
          >
            <span className="coin">{amount < 1 ? `${amount * 100}c` : `${amount}€`}</span>+
            {formatMoney(amount, { currency })}
          </Choice>
        ))}
      </div>
      <Choice
        icon="backup-restore"
        className="reset"
        disabled={!canReset}
        onPress={() => sendCustomerDisplayAction("smooth_total_reset", { receiptId })}
        testID="display-smooth-reset"
      >
        {t("customerDisplay.smoothReset")}
      </Choice>
    </>
  );
}

interface ChoiceProps {
  icon?: IconName;
  className: string;
  disabled?: boolean;
  onPress: () => void;
  testID: string;
  children: ReactNode;
}

/**
 * What is left in press, onPress and testID, goes to the press area. The disabled flag is used
 * twice: there, and as a class name that lets the style sheet show it.
 */
function Choice({ icon, className, disabled = false, children, ...press }: ChoiceProps) {
  return (
    <PressArea {...press} disabled={disabled} style={({ pressed }) => ({ opacity: pressed ? 0.6 : 1 })}>
      <div className={`choice ${className}${disabled ? " disabled" : ""}`}>
        {icon && <Icon name={icon} size={28} />}
        {children}
      </div>
    </PressArea>
  );
}
