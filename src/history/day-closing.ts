import { runPostReconciliationBackups } from "../backup/mail/backup-mail";
import { sendReconciliationEmail } from "../backup/mail/closing-mail";
import { StateHolder } from "../base/state-holder";
import { toRecord } from "../base/values";
import { t } from "../i18n";
import { describeFailure } from "../i18n/failure-text";
import { requestUiRefresh } from "../i18n/ui-refresh";
import { keepWindowDuring } from "../platform/keep-window";
import {
  buildReconciliationRenderRequest,
  type ReceiptRenderResult,
  renderReconciliation,
} from "../printing/receipt-render";
import {
  buildOpenPeriodMetrics,
  buildReconciliationReport,
  type ClosingParcel,
  countBlockingReceipts,
  countUnreconciledCloseableReceipts,
  createReconciliation,
  type FailedParcel,
  getLastReconciliation,
  getOldestUnreconciledReceipt,
  isReconciliationIconOk,
  listFailedParcels,
  listUnsentParcels,
  RECONCILIATION_BLOCKED,
  settleParcel,
} from "../sales/reconciliation";
import type { OpenPeriodMetrics, Reconciliation } from "../sales/types";
import { onDatabaseReplaced } from "../storage/database-replaced";

const REREAD_MS = 60_000;
/** After a power cut, router and TSE take longer to start than the till. */
export const RESEND_DELAY_MS = 3 * 60_000;

interface Figures {
  /** False: a receipt has waited a whole day for its closing. */
  isIconOk: boolean;
  /** What was not backed up or mailed of days that are closed, until it is sent or somebody has dismissed it. */
  failedParcels: readonly FailedParcel[];
  blockingCount: number;
  unreconciledCount: number;
  oldest: { createdAt: string } | null;
  last: Reconciliation | null;
  metrics: OpenPeriodMetrics | null;
}

export interface DayClosingState extends Figures {
  isClosing: boolean;
  /** Why the day is not closed, or a report not shown. */
  error: string;
  /** The parcel that somebody has asked to send again. */
  resent: FailedParcel | null;
  isPreviewLoading: boolean;
  preview: ReceiptRenderResult | null;
}

const NOTHING_SHOWN = { error: "", isPreviewLoading: false, preview: null };
const AT_START: DayClosingState = {
  ...NOTHING_SHOWN,
  isIconOk: true,
  failedParcels: [],
  resent: null,
  blockingCount: 0,
  unreconciledCount: 0,
  oldest: null,
  last: null,
  metrics: null,
  isClosing: false,
};

export async function renderClosingReport(id: number): Promise<ReceiptRenderResult> {
  const report = await buildReconciliationReport(id);
  if (!report) throw new Error("missing");
  return renderReconciliation(buildReconciliationRenderRequest(report));
}

/** Goes on while its dialog, or the whole sales screen, is closed. */
export class DayClosing extends StateHolder<DayClosingState> {
  private isDialogOpen = false;
  private begunReads = 0;
  private storedRead = 0;
  private latestPreview = 0;
  private resendTimer: ReturnType<typeof setTimeout> | undefined;
  /** Ends when everything has been sent. */
  private closings: Promise<unknown> = Promise.resolve();

  constructor() {
    super(AT_START);
    onDatabaseReplaced(() => {
      this.storedRead = this.begunReads;
      this.latestPreview++;
      const { isClosing } = this.getState();
      this.setState({ ...AT_START, isClosing });
    });
  }

  /** While the app bar is shown. */
  start(): () => void {
    void this.refresh();
    // The figures take in every receipt of the period: too much for each minute of a sale.
    const timer = setInterval(() => (this.isDialogOpen ? this.refresh() : this.refreshIcon()), REREAD_MS);
    return () => clearInterval(timer);
  }

  openDialog(): void {
    this.isDialogOpen = true;
    void this.refresh();
  }

  closeDialog(): void {
    this.isDialogOpen = false;
    this.latestPreview++;
    this.setState(NOTHING_SHOWN);
    void this.refreshIcon();
  }

  refresh(): Promise<void> {
    return this.read(async () => {
      const [isIconOk, failedParcels, blockingCount, unreconciledCount, oldest, last, metrics] = await Promise.all([
        isReconciliationIconOk(),
        listFailedParcels(),
        countBlockingReceipts(),
        countUnreconciledCloseableReceipts(),
        getOldestUnreconciledReceipt(),
        getLastReconciliation(),
        buildOpenPeriodMetrics(),
      ]);
      return { isIconOk, failedParcels, blockingCount, unreconciledCount, oldest, last, metrics };
    });
  }

  private refreshIcon(): Promise<void> {
    return this.read(async () => {
      const [isIconOk, failedParcels] = await Promise.all([isReconciliationIconOk(), listFailedParcels()]);
      return { isIconOk, failedParcels };
    });
  }

  /** All of it or nothing, and never in place of what was read later. */
  private async read(load: () => Promise<Partial<Figures>>): Promise<void> {
    const read = ++this.begunReads;
    try {
      const figures = await load();
      if (read <= this.storedRead) return;
      this.storedRead = read;
      this.setState(figures);
    } catch (error) {
      console.error("[Reconciliation] Figures not read:", error);
    }
  }

  async closeDay(): Promise<void> {
    if (this.getState().isClosing) return;
    this.setState({ isClosing: true, error: "" });
    const run = this.closeAndReport();
    this.closings = Promise.all([this.closings, run]);
    await keepWindowDuring(run);
  }

  private async closeAndReport(): Promise<void> {
    let id: number;
    try {
      ({ id } = await createReconciliation());
    } catch (error) {
      const isBlocked = toRecord(error).code === RECONCILIATION_BLOCKED;
      await this.refresh();
      this.setState({
        isClosing: false,
        error: isBlocked ? t("recon.blocked") : describeFailure(error, t("recon.failed")),
      });
      return;
    }
    await this.refresh();
    this.setState({ isClosing: false });
    requestUiRefresh();
    // Whoever waits for the report sees it before the mails take up the page.
    if (this.isDialogOpen) await this.showReport(id, "recon.closedWithoutPreview");
    await this.sendOut(id);
  }

  /** Each parcel is tried once: of what fails, people are told until it has gone. */
  private async sendOut(id: number, parcels: readonly ClosingParcel[] = ["backups", "report"]): Promise<void> {
    const send: Record<ClosingParcel, () => Promise<string[]>> = {
      backups: async () => (await runPostReconciliationBackups(id)).failures,
      report: () =>
        sendReconciliationEmail(id).then(
          () => [],
          (error) => {
            console.error(`[Reconciliation] Closing ${id} not mailed:`, error);
            return [t("recon.reportMailFailed", { message: describeFailure(error) })];
          },
        ),
    };
    await Promise.all(
      parcels.map(async (parcel) => {
        await settleParcel(id, parcel, await send[parcel]());
        await this.refreshIcon();
      }),
    ).catch((error) => console.error(`[Reconciliation] What closing ${id} sent is not noted:`, error));
  }

  async sendAgain(failed: FailedParcel): Promise<void> {
    if (this.getState().resent) return;
    this.setState({ resent: failed });
    await keepWindowDuring(this.sendOut(failed.closing.id, [failed.parcel]));
    this.setState({ resent: null });
  }

  async dismiss({ closing, parcel }: FailedParcel): Promise<void> {
    await settleParcel(closing.id, parcel);
    await this.refreshIcon();
  }

  /** For days whose closing was the last thing that the till did before it ended. */
  startResending(): void {
    this.stopResending();
    this.resendTimer = setTimeout(() => {
      this.resend().catch((error) => console.error("[Reconciliation] Unsent closings not read:", error));
    }, RESEND_DELAY_MS);
  }

  stopResending(): void {
    clearTimeout(this.resendTimer);
  }

  private async resend(): Promise<void> {
    await this.closings;
    for (const { id, parcels } of await listUnsentParcels()) await this.sendOut(id, parcels);
  }

  /** `failureKey` names the text around what went wrong. */
  async showReport(id: number, failureKey?: string): Promise<void> {
    const preview = ++this.latestPreview;
    const show = (changes: Partial<DayClosingState>) => {
      if (preview === this.latestPreview) this.setState({ isPreviewLoading: false, ...changes });
    };
    show({ isPreviewLoading: true, error: "" });
    try {
      show({ preview: await renderClosingReport(id) });
    } catch (error) {
      console.error(`[Reconciliation] Closing ${id} not shown:`, error);
      const message = describeFailure(error, t("recon.previewFailed"));
      show({ preview: null, error: failureKey ? t(failureKey, { message }) : message });
    }
  }
}

/** One for the whole till: a day must not be closed twice because a dialog was opened twice. */
export const dayClosing = new DayClosing();
