import { runPostReconciliationBackups } from "../backup/mail/backup-mail";
import { sendReconciliationEmail } from "../backup/mail/closing-mail";
import { t } from "../i18n";
import { describeFailure } from "../i18n/failure-text";
import { requestUiRefresh } from "../i18n/ui-refresh";
import { keepWindowDuring } from "../platform/keep-window";
import { toRecord } from "../platform/values";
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
  getLastReconciliation,
  getOldestUnreconciledReceipt,
  isReconciliationIconOk,
  listUnsentParcels,
  markParcelSent,
  RECONCILIATION_BLOCKED,
} from "../sales/reconciliation";
import type { OpenPeriodMetrics, Reconciliation } from "../sales/types";
import { onDatabaseReplaced } from "../storage/database-replaced";
import { StateHolder } from "../storage/state-holder";

const REREAD_MS = 60_000;
/** After a power cut, router and TSE take longer to start than the till. */
export const RESEND_DELAY_MS = 3 * 60_000;

interface Figures {
  /** False: a receipt has waited a whole day for its closing. */
  isIconOk: boolean;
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
  /** What was not backed up or mailed of a day that is closed. */
  warnings: readonly string[];
  isPreviewLoading: boolean;
  preview: ReceiptRenderResult | null;
}

const NOTHING_SHOWN = { error: "", warnings: [], isPreviewLoading: false, preview: null };
const AT_START: DayClosingState = {
  ...NOTHING_SHOWN,
  isIconOk: true,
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

  /** What was shown has been seen; what fails from now on waits for the next opening. */
  closeDialog(): void {
    this.isDialogOpen = false;
    this.latestPreview++;
    this.setState(NOTHING_SHOWN);
    void this.refreshIcon();
  }

  refresh(): Promise<void> {
    return this.read(async () => {
      const [isIconOk, blockingCount, unreconciledCount, oldest, last, metrics] = await Promise.all([
        isReconciliationIconOk(),
        countBlockingReceipts(),
        countUnreconciledCloseableReceipts(),
        getOldestUnreconciledReceipt(),
        getLastReconciliation(),
        buildOpenPeriodMetrics(),
      ]);
      return { isIconOk, blockingCount, unreconciledCount, oldest, last, metrics };
    });
  }

  private refreshIcon(): Promise<void> {
    return this.read(async () => ({ isIconOk: await isReconciliationIconOk() }));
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
    this.setState({ isClosing: true, error: "", warnings: [] });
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

  /** Each parcel is tried once: of what fails, people are told. */
  private async sendOut(id: number, parcels: readonly ClosingParcel[] = ["backups", "report"]): Promise<void> {
    const send: Record<ClosingParcel, () => Promise<unknown>> = {
      backups: async () => {
        const { failures } = await runPostReconciliationBackups(id);
        this.warn(...failures);
      },
      report: () =>
        sendReconciliationEmail(id).catch((error) => {
          console.error(`[Reconciliation] Closing ${id} not mailed:`, error);
          this.warn(t("recon.reportMailFailed", { message: describeFailure(error) }));
        }),
    };
    await Promise.all(
      parcels.map(async (parcel) => {
        await send[parcel]();
        await markParcelSent(id, parcel);
      }),
    ).catch((error) => console.error(`[Reconciliation] What closing ${id} sent is not noted:`, error));
  }

  private warn(...texts: string[]): void {
    this.setState({ warnings: [...this.getState().warnings, ...texts] });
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
