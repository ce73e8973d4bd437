/*
 * Prints one receipt, from its own button or from a press on the paper. Both ways end in print,
 * which lets one job run at a time and passes messages to onMessage. The paper gets its action
 * once through onBindPrint and reaches the latest print through a ref.
 */
import { use, useEffect, useRef, useState } from "react";
import { LocaleContext } from "../i18n/providers";
import { BottomButton } from "../pos/tiles/footer-tiles";
import type { BindPanelAction } from "../pos/tiles/panel-actions";
import { printWithMessages } from "../printing/print-with-messages";
import { printReceipt } from "../printing/service";
import type { Receipt } from "../sales/types";

export interface ReceiptPrintTileProps {
  receipt: Receipt;
  /** A press on the paper prints, too. */
  onBindPrint: BindPanelAction;
  onMessage: (text: string) => void;
}

export function ReceiptPrintTile({ receipt, onBindPrint, onMessage }: ReceiptPrintTileProps) {
  const { t } = use(LocaleContext);
  const [isPrinting, setIsPrinting] = useState(false);
  // The paper's press comes between two drawings as well.
  const isBusy = useRef(false);

  const print = async () => {
    // The state changes with the next drawing, so a second press before that would still see
    // false. The ref changes at once.
    if (isBusy.current) return;
    isBusy.current = true;
    setIsPrinting(true);
    await printWithMessages(() => printReceipt({ receipt }), onMessage);
    isBusy.current = false;
    setIsPrinting(false);
  };
  // print closes over the receipt of its drawing. Renewing the ref after each one keeps the paper
  // from printing an earlier receipt.
  const latestPrint = useRef(print);
  useEffect(() => {
    latestPrint.current = print;
  });
  useEffect(() => {
    // The same object goes along when the action is bound and when it is taken back, so the two
    // calls belong together.
    const owner = {};
    onBindPrint(() => void latestPrint.current(), owner);
    return () => onBindPrint(null, owner);
  }, [onBindPrint]);

  return (
    <BottomButton
      icon="printer"
      label={t(isPrinting ? "receipt.printing" : "receipt.print")}
      disabled={isPrinting}
      onPress={print}
      testID="receipt-print"
    />
  );
}
