/*
 * Shows the state of the day closing as an icon and opens a dialog to act on it. The data lives in
 * the shared dayClosing store: the component subscribes, the buttons call the store, and its next
 * state draws everything anew. The dialog has two faces, a report or the open period with its
 * actions, and the store's preview decides which. Deposits and withdrawals are left to the caller,
 * after the dialog has closed.
 */
import { use, useEffect, useSyncExternalStore } from "react";
import { StyleSheet, View } from "react-native";
import { formatDateTime } from "../i18n";
import { LocaleContext } from "../i18n/providers";
import { RECEIPT_BITMAP_WIDTH } from "../printing/receipt-render";
import type { OpenPeriodMetrics } from "../sales/types";
import { STATUS_WARNING_COLOR } from "../theme/palettes";
import { PaperSheet } from "../tiles/paper-sheet";
import { AmountPanel } from "../widgets/amount-panel";
import { ErrorText } from "../widgets/error-text";
import { Button, Text, useAppTheme } from "../widgets/kit";
import { PosDialogTwoColumnBody } from "../widgets/pos-dialog-two-column-body";
import { StatusAction } from "../widgets/status-action";
import { type DayClosingState, dayClosing } from "./day-closing";

/**
 * Shrinks the report's image to 320 at most and never enlarges it: a width of 640 would give 0.5,
 * one of 200 stays at 1.
 */
const PREVIEW_SCALE = Math.min(1, 320 / RECEIPT_BITMAP_WIDTH);
const NARROW = 420;

export interface ReconciliationActionProps {
  onCashDeposit: () => void;
  onCashWithdrawal: () => void;
}

/** Tells in the app bar whether the day has to be closed, and closes it. */
export function ReconciliationAction({ onCashDeposit, onCashWithdrawal }: ReconciliationActionProps) {
  const { t } = use(LocaleContext);
  const { colors } = useAppTheme();
  // The whole state comes as one snapshot and is handed down to the parts below, so they all draw
  // from the same moment.
  const state = useSyncExternalStore(dayClosing.subscribe, dayClosing.getState);
  // What start returns becomes the effect's clean-up. With no dependencies it runs once for each
  // mounting.
  useEffect(() => dayClosing.start(), []);
  const { isIconOk, failedParcels, metrics, preview, isPreviewLoading } = state;
  // Loading counts as showing, so the dialog takes the report's form before there is an image.
  const isShowingReport = preview !== null || isPreviewLoading;

  // The icon's colour goes by urgency: the error colour if isIconOk is false, whatever else is
  // wrong, then the warning colour if a parcel has failed, otherwise primary. In landscape the
  // dialog is 720 wide for two columns, but stays narrow for a report.
  return (
    <StatusAction
      icon="scale-balance"
      color={isIconOk ? (failedParcels.length > 0 ? STATUS_WARNING_COLOR : colors.primary) : colors.error}
      title={t("pos.dailyReconciliation")}
      testID="pos-reconciliation"
      dialogName="recon"
      maxWidth={{ portrait: NARROW, landscape: isShowingReport ? NARROW : 720 }}
      onOpen={() => dayClosing.openDialog()}
      onClose={() => dayClosing.closeDialog()}
      renderBody={(ctx, { vertical, close }) => {
        if (isShowingReport) return <Report {...state} />;
        const lines = <StatusTexts {...state} />;
        // Without metrics there are no figures, while the texts and the actions are still drawn.
        const figures = metrics && <OpenPeriod metrics={metrics} />;
        // Closing comes first, so this dialog has been told to go before the caller starts the
        // deposit or withdrawal.
        const closeAnd = (start: () => void) => () => {
          close();
          start();
        };
        const actions = (
          <Actions state={state} onDeposit={closeAnd(onCashDeposit)} onWithdrawal={closeAnd(onCashWithdrawal)} />
        );
        const gap = ctx.small ? 8 : 10;
        // One column puts the figures between the texts and the buttons, so they are seen before
        // the day is closed. With two columns they stand on the right.
        if (vertical) {
          return (
            <View style={{ gap }}>
              {lines}
              {figures}
              {actions}
            </View>
          );
        }
        return (
          <PosDialogTwoColumnBody
            ctx={ctx}
            left={
              <View style={{ gap }}>
                {lines}
                {actions}
              </View>
            }
            right={figures}
          />
        );
      }}
    />
  );
}

/**
 * The line about blocking receipts appears from one on, and that of the oldest if there is one.
 * The count of unreconciled receipts is shown even at 0.
 */
function StatusTexts({ blockingCount, unreconciledCount, oldest }: DayClosingState) {
  const { t, locale } = use(LocaleContext);
  const { colors } = useAppTheme();
  const style = { color: colors.onSurfaceVariant };
  return (
    <View style={styles.texts}>
      {blockingCount > 0 && <Text style={style}>{t("recon.blockingOpen", { count: blockingCount })}</Text>}
      <Text style={style}>{t("recon.unreconciledCount", { count: unreconciledCount })}</Text>
      {oldest && (
        <Text variant="bodySmall" style={style}>
          {t("recon.oldestUnreconciled", { time: formatTime(oldest.createdAt, locale) })}
        </Text>
      )}
    </View>
  );
}

/**
 * A text that can't be read as a time gives a Date whose number is NaN. It becomes a dash here and
 * doesn't reach formatDateTime.
 */
function formatTime(iso: string, locale: string): string {
  const time = new Date(iso);
  return Number.isNaN(time.getTime()) ? "—" : formatDateTime(time, locale);
}

/**
 * Shows the sums as the metrics hold them; nothing is added up here. The rows lead from sales and
 * returns to the gross total, then from the old cash balance to the new one. Those two results
 * carry true as a third entry.
 */
function OpenPeriod({ metrics }: { metrics: OpenPeriodMetrics }) {
  const { t } = use(LocaleContext);
  const { salesCount, returnsCount, depositsCount, withdrawalsCount, paymentTotals } = metrics;
  return (
    <AmountPanel
      title={t("recon.openPeriodHeading")}
      currency={metrics.currency}
      rows={[
        [t("recon.metricSales", { count: salesCount }), metrics.salesGross],
        [t("recon.metricReturns", { count: returnsCount }), metrics.returnsGross],
        [t("recon.grossTotal"), metrics.grossTotal, true],
        [t("recon.paymentCash"), paymentTotals.cash],
        [t("recon.paymentCard"), paymentTotals.card],
        [t("recon.cashBalanceOld"), metrics.cashBalanceOld],
        [t("recon.metricDeposits", { count: depositsCount }), metrics.deposits],
        [t("recon.metricWithdrawals", { count: withdrawalsCount }), metrics.withdrawals],
        [t("recon.cashBalance"), metrics.cashBalance, true],
      ]}
    />
  );
}

interface ActionsProps {
  state: DayClosingState;
  onDeposit: () => void;
  onWithdrawal: () => void;
}

/**
 * A day can't be closed while receipts block it or a closing is running. Deposits, withdrawals and
 * the last report stay open to the user even then.
 */
function Actions({ state, onDeposit, onWithdrawal }: ActionsProps) {
  const { t, locale } = use(LocaleContext);
  const { last, error, blockingCount, isClosing } = state;
  return (
    <View style={styles.actions}>
      {last && (
        <Button mode="outlined" compact onPress={() => dayClosing.showReport(last.id)} testID="reconciliation-last">
          {t("recon.openReport", { id: last.id, time: formatTime(last.createdAt, locale) })}
        </Button>
      )}
      <View style={styles.pair}>
        <Button mode="outlined" icon="cash-minus" onPress={onWithdrawal} style={styles.half} testID="cash-withdrawal">
          {t("recon.withdrawalAction")}
        </Button>
        <Button mode="outlined" icon="cash-plus" onPress={onDeposit} style={styles.half} testID="cash-deposit">
          {t("recon.depositAction")}
        </Button>
      </View>
      <ErrorText text={error} testID="reconciliation-error" />
      <Button
        mode="contained"
        icon="scale-balance"
        loading={isClosing}
        disabled={isClosing || blockingCount > 0}
        onPress={() => dayClosing.closeDay()}
        testID="reconciliation-create"
      >
        {t("recon.reconcile")}
      </Button>
      <FailedParcels {...state} />
    </View>
  );
}

/**
 * Lists what couldn't be delivered after a closing, with the reasons and two answers. It stands
 * below the actions as well as above a report, and draws nothing when the list is empty.
 */
function FailedParcels({ failedParcels, resent }: DayClosingState) {
  const { t, locale } = use(LocaleContext);
  if (failedParcels.length === 0) return null;
  return (
    <View style={styles.warnings} testID="reconciliation-warnings">
      {failedParcels.map((failed) => {
        const { closing, parcel, failures } = failed;
        // The closing's id alone wouldn't do, since several parcels of one closing can fail. Both
        // parts are needed to tell the rows and their test ids apart.
        const key = `${closing.id}-${parcel}`;
        // With nothing being resent the left side is undefined and matches no id. While one parcel
        // is sent again, its row shows the progress and can't be dismissed; the other rows can,
        // but their own resending has to wait.
        const isResent = resent?.closing.id === closing.id && resent.parcel === parcel;
        return (
          <View key={key} testID={`reconciliation-failed-${key}`}>
            <Text variant="labelMedium">
              {t("recon.openReport", { id: closing.id, time: formatTime(closing.createdAt, locale) })}
            </Text>
            {failures.map((text) => (
              <ErrorText key={text} text={text} />
            ))}
            <View style={styles.answers}>
              <Button compact disabled={isResent} onPress={() => dayClosing.dismiss(failed)} testID={`dismiss-${key}`}>
                {t("recon.dismissFailure")}
              </Button>
              <Button
                compact
                icon="refresh"
                loading={isResent}
                disabled={resent !== null}
                onPress={() => dayClosing.sendAgain(failed)}
                testID={`send-again-${key}`}
              >
                {t("recon.sendAgain")}
              </Button>
            </View>
          </View>
        );
      })}
    </View>
  );
}

function Report(state: DayClosingState) {
  const { preview, isPreviewLoading } = state;
  const { t } = use(LocaleContext);
  const { colors } = useAppTheme();
  // Loading goes first, so an earlier preview isn't shown while the next one is fetched.
  if (isPreviewLoading) return <Text style={{ color: colors.onSurfaceVariant }}>{t("common.loading")}</Text>;
  // A preview without an image leaves out the paper, but the failed parcels are still listed.
  return (
    <View style={styles.report} testID="reconciliation-report">
      {/* Below a long report nobody would see them. */}
      <FailedParcels {...state} />
      {preview?.dataUrl && (
        <PaperSheet image={preview} scale={PREVIEW_SCALE} label={t("pos.dailyReconciliation")} isRaised />
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  texts: { gap: 4 },
  warnings: { gap: 8 },
  answers: { flexDirection: "row", flexWrap: "wrap", justifyContent: "flex-end" },
  actions: { gap: 10 },
  pair: { flexDirection: "row", gap: 8 },
  half: { flex: 1 },
  report: { alignItems: "center", gap: 8 },
});
