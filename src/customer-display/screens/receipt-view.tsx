/*
 * Draws a receipt for the customer: a header with its numbers, the list of lines and the cards
 * with the sums. ReceiptView settles the currency once for all of them. Lines compares each new
 * snapshot with the one before, which it keeps in a ref, and from the difference picks the line to
 * flash and the place to scroll to. Snapshots must therefore come as new objects; one changed in
 * place would go unnoticed.
 */
import { use, useLayoutEffect, useRef, useState } from "react";
import { LocaleContext } from "../../i18n/providers";
import { detectReceiptLineFlash, type ReceiptLineFlash } from "../../receipt/line-flash";
import { resolveReceiptCurrency } from "../../sales/receipt-lifecycle";
import type { CustomerDisplayCheckoutState, CustomerDisplayReceiptSnapshot } from "../../storage/app-state";
import { scrollToCentre, scrollToEnd } from "../../widgets/smooth-scroll";
import { Clock, ConnectionChip, Logo, useBrandName } from "./header-parts";
import { CustomerDisplayReceiptRow } from "./receipt-row";
import { CashCard, TotalsCard } from "./summary-cards";
import "./receipt-view.css";

export interface ReceiptViewProps {
  receipt: CustomerDisplayReceiptSnapshot;
  checkout: CustomerDisplayCheckoutState | null;
}

/** The receipt as it grows, and what there is to pay. */
export function ReceiptView({ receipt, checkout }: ReceiptViewProps) {
  const { t } = use(LocaleContext);
  const brandName = useBrandName();
  const currency = receipt.currency || resolveReceiptCurrency();
  const customer = receipt.customerNumber && t("customer.assignedTo", { number: receipt.customerNumber });
  const names = [receipt.id && t("customerDisplay.receiptNumber", { id: receipt.id }), customer];
  return (
    <div className="receipt-view" data-testid="display-receipt">
      <div className="header">
        <Logo />
        <div className="names">
          <div className="brand">{brandName}</div>
          <div className="numbers">{names.filter(Boolean).join(" · ")}</div>
        </div>
        <ConnectionChip />
        <Clock />
      </div>
      <Lines receipt={receipt} currency={currency} />
      <div className="summary">
        {checkout?.mode === "cash" && <CashCard checkout={checkout} currency={currency} />}
        <TotalsCard receipt={receipt} currency={currency} />
      </div>
    </div>
  );
}

/** Lights up what has just changed, and brings it into sight. */
function Lines({ receipt, currency }: { receipt: CustomerDisplayReceiptSnapshot; currency: string }) {
  const [flash, setFlash] = useState<Partial<ReceiptLineFlash> & { token: number }>({ token: 0 });
  const shown = useRef<CustomerDisplayReceiptSnapshot | null>(null);
  const list = useRef<HTMLDivElement>(null);

  // Runs when the new rows are in the DOM but not yet painted, so the changed row can be found and
  // is lit from its first frame.
  useLayoutEffect(() => {
    // Read before the ref is overwritten below. A first receipt, or one with another id, is
    // compared with an empty list instead of the last customer's lines.
    const oldLines = shown.current?.id === receipt.id ? shown.current.lines : [];
    if (shown.current === receipt) return;
    shown.current = receipt;
    const { lines } = receipt;
    const change = detectReceiptLineFlash(oldLines, lines);
    // The higher token sets a second change of the same line and kind apart from the first.
    if (change) setFlash(({ token }) => ({ ...change, token: token + 1 }));
    const row = list.current!.querySelector(`[data-line="${CSS.escape(change?.lineId ?? "")}"]`);
    // With lines A, B and C, a bump of A centres A, while a bump of C, another kind of change or a
    // different number of lines scrolls to the end. Otherwise the list stays where it is.
    if (change?.kind === "bump" && row && change.lineId !== lines.at(-1)!.id) scrollToCentre(list.current!, row);
    else if (change || lines.length !== oldLines.length) scrollToEnd(list.current!);
  }, [receipt]);

  return (
    <div className="lines" ref={list}>
      {receipt.lines.map((line) => (
        <CustomerDisplayReceiptRow
          key={line.id}
          item={line}
          currency={currency}
          {...(line.id === flash.lineId && { flashKind: flash.kind, flashToken: flash.token })}
        />
      ))}
    </div>
  );
}
