/*
 * Draws one receipt in full: its lines under a heading of facts, then a foot with the summary and
 * the buttons that suit its status. The receipt comes in as a prop, while the card payment and the
 * work in progress (recheck, signing, printing) are read from the ReceiptBrowser's state, so a
 * change there redraws the buttons. Taps go back to the browser or to the caller's callbacks. A
 * pending receipt gets the recheck actions in place of the return, TSE, print and close tiles.
 */
import { type ReactNode, use, useSyncExternalStore } from "react";
import { StyleSheet, View } from "react-native";
import { CurrencyContext, useFormatMoney } from "../i18n/currency-context";
import { LocaleContext } from "../i18n/providers";
import { formatCardLabel, formatEntryMode } from "../payments/card-details";
import type { SumUpTransaction } from "../payments/service";
import { isPrinterConfigured } from "../printing/service";
import { ReceiptFoot } from "../receipt/receipt-foot";
import { ReceiptFooterActions } from "../receipt/receipt-footer-actions";
import { ReceiptLines } from "../receipt/receipt-lines";
import { ReceiptSummary } from "../receipt/receipt-summary";
import { readPaymentMethod } from "../sales/receipt-state";
import type { Receipt, ReceiptReturnMeta } from "../sales/types";
import { BottomButton, BottomButtonBar, BottomButtonBars } from "../tiles/footer-tiles";
import { isPaidMissingTseFinish, isReceiptTseNotOpenError } from "../tse/receipt-signing";
import { Text, useAppTheme } from "../widgets/kit";
import { RestartTseButton, ReturnReceiptButton } from "./hold-buttons";
import { CloseTile } from "./panel-frame";
import { isPaid, isPending, type ReceiptBrowser } from "./receipt-browser";
import { useTseMark } from "./receipt-list-item";
import { receiptStatusLabel, receiptWhen, statusColor } from "./receipt-texts";

/**
 * Three tiles stay in one bar; a fourth splits them into two bars of two.
 */
const MAX_TILES_IN_BAR = 3;

export interface ReceiptDetailProps {
  browser: ReceiptBrowser;
  receipt: ReceiptReturnMeta;
  /**
   * True where the page itself scrolls: the panel then gives up its flexible height, and the lines
   * don't scroll on their own.
   */
  documentScroll: boolean;
  onPrint: () => void;
  /**
   * Marks the print tile as active. It doesn't disable the tile; the browser's isPrinting does
   * that.
   */
  isPrintHeld: boolean;
  onClose: () => void;
  isCloseHeld: boolean;
  onReceiptUpdated: (receipt: Receipt) => void;
  onReturn: (receipt: Receipt) => void;
}

/**
 * While a recheck runs, the pending actions are blocked on whichever receipt is shown, since
 * browser.recheck returns at once while recheckedId is set. Progress shows just on the receipt
 * concerned: with recheckedId "A" and receipt "B" on screen, checkoutBlocked is true and
 * paymentInProgress is false.
 */
export function ReceiptDetail(props: ReceiptDetailProps) {
  const { browser, receipt, documentScroll } = props;
  const { t } = use(LocaleContext);
  const { colors } = useAppTheme();
  // Both functions are handed over detached from the browser, so they must work without `this`.
  // The snapshot has to stay the same object until something changes, or React would keep
  // rendering.
  const { payment, recheckedId } = useSyncExternalStore(browser.subscribe, browser.getState);
  // One element for two places: the lines get it when they scroll by themselves and false when the
  // page scrolls, while the foot gets it in both cases, along with documentScroll.
  const summary = <ReceiptSummary receipt={receipt} />;
  return (
    <CurrencyContext value={receipt.currency}>
      <View
        testID="panel-receipt-detail"
        style={[!documentScroll && styles.panel, { backgroundColor: colors.surfaceContainer }]}
      >
        <ReceiptLines
          receipt={receipt}
          scrolls={!documentScroll}
          emptyText={t("receipt.noLinesOnReceipt", "No lines on this receipt.")}
          heading={<Heading receipt={receipt} payment={payment} />}
          summary={!documentScroll && summary}
        />
        <ReceiptFoot documentScroll={documentScroll} summary={summary}>
          {isPending(receipt) ? (
            <ReceiptFooterActions
              receiptId={receipt.id}
              receiptPending
              paymentInProgress={recheckedId === receipt.id}
              checkoutBlocked={recheckedId !== null}
              onPark={props.onClose}
              onRecheck={() => browser.recheck(props.onReceiptUpdated)}
            />
          ) : (
            <Footer {...props} />
          )}
        </ReceiptFoot>
      </View>
    </CurrencyContext>
  );
}

function Heading({ receipt, payment }: { receipt: ReceiptReturnMeta; payment: SumUpTransaction | null }) {
  const { t } = use(LocaleContext);
  const theme = useAppTheme();
  const { colors } = theme;
  const tseMark = useTseMark(receipt);
  const { customerNumber, externalOrderNumber, returnOf, hasReturns, returnReceipts } = receipt;
  // Pairs of text and colour in the order they appear. A missing number leaves its entry falsy,
  // and drawFact then draws nothing for it.
  const facts: [text: string | false | null, color: string][] = [
    [receiptWhen(receipt), colors.onSurfaceVariant],
    [customerNumber && t("receipt.customerNo", "Customer no. {{number}}", { number: customerNumber }), colors.primary],
    [externalOrderNumber && t("receipt.orderNo", "Order {{number}}", { number: externalOrderNumber }), colors.tertiary],
  ];
  // A group of its own, because the status line stands between it and the facts. Returns with the
  // ids 7 and 9 become one line: "Already returned: 7, 9".
  const returns: [text: string | false | null, color: string][] = [
    [returnOf && t("receipt.returnOf", "Return of #{{id}}", { id: returnOf }), colors.tertiary],
    [
      hasReturns &&
        t("receipt.hasReturnsDetail", "Already returned: {{ids}}", {
          ids: returnReceipts.map(({ id }) => id).join(", "),
        }),
      colors.tertiary,
    ],
  ];
  // The text doubles as the React key, so two equal texts within one group would clash.
  const drawFact = ([text, color]: (typeof facts)[number]): ReactNode =>
    text && (
      <Text key={text} variant="bodyMedium" style={{ color }}>
        {text}
      </Text>
    );
  return (
    <View style={styles.heading}>
      <Text variant="titleMedium" numberOfLines={1}>
        {receipt.id}
      </Text>
      {facts.map(drawFact)}
      <Text variant="bodyMedium" style={{ color: statusColor(receipt.status, theme) }}>
        {receiptStatusLabel(receipt, t)}
        {tseMark !== "" && <Text style={{ color: colors.error }}>{` · ${tseMark}`}</Text>}
      </Text>
      {returns.map(drawFact)}
      <Payment receipt={receipt} payment={payment} />
    </View>
  );
}

/**
 * Cash amounts come from the receipt itself. Other methods show the details of the card
 * transaction, which the browser holds just when its stage is "charged".
 */
function Payment({ receipt, payment }: { receipt: Receipt; payment: SumUpTransaction | null }) {
  const { t } = use(LocaleContext);
  const money = useFormatMoney();
  const { cashGiven, cashChange } = receipt;
  if (readPaymentMethod(receipt.paymentMethod) === "cash") {
    // Compared with null and not by truthiness, so that an amount of 0 still shows: 20 given and 0
    // change draws both lines. One known amount is enough to draw the section.
    if (cashGiven === null && cashChange === null) return null;
    return (
      <View style={styles.payment}>
        <Text variant="titleSmall">{t("receipt.paymentTitle", "Payment")}</Text>
        {cashGiven !== null && (
          <Text selectable>{t("receipt.cashGiven", "Given: {{amount}}", { amount: money(cashGiven) })}</Text>
        )}
        {cashChange !== null && (
          // Read at arm's length, with the customer waiting.
          <Text selectable variant="headlineSmall" testID="receipt-change">
            {t("receipt.cashChange", "Change: {{amount}}", { amount: money(cashChange) })}
          </Text>
        )}
      </View>
    );
  }
  // The payment can be null here, for instance when the card was never charged; both formatters
  // then receive undefined.
  const card = formatCardLabel(payment?.cardType, payment?.cardLast4);
  const mode = formatEntryMode(payment?.entryMode);
  // Missing facts drop out before the join, which would otherwise leave blank lines. A single Text
  // holds the rest, so they can be selected together.
  const lines = [
    payment?.transactionCode &&
      t("receipt.transactionCode", "Transaction code: {{code}}", { code: payment.transactionCode }),
    card && t("receipt.card", "Card: {{card}}", { card }),
    mode && t("receipt.entryMode", "Entry mode: {{mode}}", { mode }),
  ].filter(Boolean);
  // Without any fact the title would stand alone, so the section is left out.
  if (lines.length === 0) return null;
  return (
    <View style={styles.payment}>
      <Text variant="titleSmall">{t("receipt.paymentTitle", "Payment")}</Text>
      <Text selectable>{lines.join("\n")}</Text>
    </View>
  );
}

/**
 * Chooses the tiles for a receipt that isn't pending. Print and close are there in each case;
 * return needs a paid receipt, and a missing TSE finish adds one signing tile.
 */
function Footer(props: ReceiptDetailProps) {
  const { browser, receipt, onReceiptUpdated } = props;
  const { t } = use(LocaleContext);
  const { colors } = useAppTheme();
  const { signedId, isPrinting } = useSyncExternalStore(browser.subscribe, browser.getState);
  const isUnsigned = isPaidMissingTseFinish(receipt);
  // Stays true while the restart runs, so the warning above the tiles remains until the stored
  // receipt has changed.
  const isRestart = isUnsigned && isReceiptTseNotOpenError(receipt);
  // True while any receipt is being signed, not just this one, because retryTse refuses a second
  // run as long as signedId is set.
  const isSigning = signedId !== null;
  // Serves both signing tiles: retryTse itself chooses between restart and retry by looking at the
  // selected receipt.
  const sign = () => browser.retryTse(onReceiptUpdated);
  // An unsigned receipt gets exactly one signing tile: restart or retry, and once signing runs,
  // the disabled "Processing…" tile in either case. The filter at the end removes the false
  // entries, which would otherwise count towards the limit of a bar.
  const tiles = [
    isPaid(receipt) && (
      <ReturnReceiptButton
        key="return"
        receiptId={receipt.id}
        disabled={!receipt.canReturn}
        onReturn={() => props.onReturn(receipt)}
      />
    ),
    isRestart && !isSigning && <RestartTseButton key="restart" receiptId={receipt.id} onRestart={sign} />,
    isUnsigned && (isSigning || !isRestart) && (
      <BottomButton
        key="retry"
        icon="shield-refresh"
        label={isSigning ? t("receipt.processing", "Processing…") : t("receipt.retryTse", "Retry TSE")}
        tone="error"
        disabled={isSigning}
        onPress={sign}
        testID="receipt-retry-tse"
      />
    ),
    <BottomButton
      key="print"
      icon="printer"
      label={isPrinting ? t("receipt.printing", "Printing…") : t("receipt.print", "Print")}
      tone="primary"
      active={props.isPrintHeld}
      disabled={isPrinting}
      muted={!isPrinterConfigured()}
      onPress={props.onPrint}
      testID="receipt-print"
    />,
    <CloseTile
      key="close"
      onClose={props.onClose}
      isCloseHeld={props.isCloseHeld}
      testID="panel-receipt-detail-close"
    />,
  ].filter(Boolean);
  // A paid and signed receipt has return, print and close, which fit one bar. With a signing tile
  // there are four: return and signing go into the first bar, print and close into the second.
  const bars = tiles.length > MAX_TILES_IN_BAR ? [tiles.slice(0, 2), tiles.slice(2)] : [tiles];
  return (
    <>
      {isRestart && (
        <Text variant="bodyMedium" testID="receipt-restart-warning" style={{ color: colors.error }}>
          {t("receipt.restartTseWarning")}
        </Text>
      )}
      <BottomButtonBars>
        {bars.map((bar, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the first and the second
          <BottomButtonBar key={index}>{bar}</BottomButtonBar>
        ))}
      </BottomButtonBars>
    </>
  );
}

/**
 * A minHeight of 0 lets the panel become smaller than its content, so that the lines can scroll
 * inside it.
 */
const styles = StyleSheet.create({
  panel: { flex: 1, minHeight: 0 },
  heading: { paddingHorizontal: 16, paddingVertical: 12, gap: 2 },
  payment: { paddingTop: 8, gap: 2 },
});
