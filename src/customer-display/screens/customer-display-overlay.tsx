/*
 * Covers the till with the customers' view as long as the store says that it serves as a display.
 * Inside the cover one view is chosen from the remote state: a paid receipt comes first, then the
 * open receipt with the card panel if needed, and otherwise the idle view. Dismissing a paid
 * receipt is remembered here and also sent out as an action.
 */
import { type CSSProperties, useLayoutEffect, useMemo, useState } from "react";
import { useAppTheme } from "../../widgets/kit";
import { OverlayLayer } from "../../widgets/overlay-layer";
import { useAppStore } from "../../widgets/use-app-store";
import { sendCustomerDisplayAction, showStoredDisplayMode } from "../service";
import { CardPanel } from "./card-panel";
import { useFullScreen } from "./full-screen";
import { IdleView } from "./idle-view";
import { PaidReceiptView } from "./paid-receipt-view";
import { ReceiptView } from "./receipt-view";
import "./customer-display-overlay.css";

/**
 * Going back is answered with nothing, so that it can't close the cover.
 */
const stayHere = () => {};

/** What customers see on a till that serves as their display. Nothing of the till beneath can be reached. */
export function CustomerDisplayOverlay() {
  const isDisplay = useAppStore(({ customerDisplay }) => customerDisplay.passiveMode);
  // Ahead of the first paint: a restarted display must not show the till.
  useLayoutEffect(showStoredDisplayMode, []);
  // Has to follow the effect above: that one must also run while the till is not yet known to be a
  // display.
  if (!isDisplay) return null;
  return (
    <OverlayLayer coversAll onBack={stayHere}>
      <CustomerDisplay />
    </OverlayLayer>
  );
}

function CustomerDisplay() {
  const { colors } = useAppTheme();
  // Turns the theme into CSS variables for the style sheets, so the role primary becomes
  // --primary. Entries that are not plain colour texts are left out.
  const palette = useMemo(() => {
    const entries = Object.entries(colors).filter(([, color]) => typeof color === "string");
    return Object.fromEntries(entries.map(([role, color]) => [`--${role}`, color])) as CSSProperties;
  }, [colors]);
  useFullScreen();
  return (
    <div className="customer-display" style={palette}>
      <CurrentView />
    </div>
  );
}

function CurrentView() {
  const { remoteDisplayOn, ...remote } = useAppStore(({ customerDisplay }) => customerDisplay);
  const [dismissedId, setDismissedId] = useState<string>();
  const shownPaidId = remote.remotePaidReceipt?.receiptId;
  // Forgets a dismissal as soon as another paid receipt, or none, is stored. If A was dismissed
  // and B follows, A would be shown again should it return. Setting state while rendering is fine
  // here because the condition is false on the next pass.
  if (dismissedId !== undefined && dismissedId !== shownPaidId) setDismissedId(undefined);
  if (!remoteDisplayOn) return <IdleView />;

  const { remoteReceipt: receipt, remoteCheckout: checkout, remotePaidReceipt: paidReceipt } = remote;
  if (paidReceipt && paidReceipt.receiptId !== dismissedId) {
    const { receiptId } = paidReceipt;
    const dismiss = () => {
      // Hides the receipt at once, without waiting for the action to reach the till. Until the
      // stored receipt changes, its id keeps it hidden.
      setDismissedId(receiptId);
      void sendCustomerDisplayAction("dismiss_paid_receipt", { receiptId });
    };
    return <PaidReceiptView paidReceipt={paidReceipt} onDismiss={dismiss} />;
  }
  return (
    <>
      {receipt && receipt.lines.length > 0 ? <ReceiptView receipt={receipt} checkout={checkout} /> : <IdleView />}
      {checkout?.mode === "card" && <CardPanel checkout={checkout} receipt={receipt} />}
    </>
  );
}
