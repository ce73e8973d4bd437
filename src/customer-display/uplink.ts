import { GrowingPause } from "../base/growing-pause";
import { SingleRun } from "../base/single-run";
import { errorMessage } from "../base/values";
import { t } from "../i18n";
import type { Receipt } from "../sales/types";
import {
  type CustomerDisplayCheckoutState,
  type CustomerDisplayPaidReceiptState,
  type CustomerDisplayReceiptSnapshot,
  dispatchCustomerDisplayState,
} from "../storage/app-store";
import {
  getCustomerDisplayTargetId,
  isCustomerDisplayMode,
  isCustomerDisplayOn,
} from "../storage/settings/customer-display";
import { pushCustomerDisplayState } from "../sync/service";
import { normalizeTargetForWire, type WireTarget } from "./messages";
import { buildCustomerDisplayReceiptSnapshot } from "./receipt-snapshot";
import { getRelayUrl } from "./relay-url";

const UPLINK_DEBOUNCE_MS = 50;
const RETRY_PAUSES_MS = [2_000, 5_000, 15_000, 60_000] as const;

/** A part that is missing stays as it was; null takes it off the display. */
export interface MainDisplayState {
  receipt?: Receipt | null;
  checkout?: CustomerDisplayCheckoutState | null;
  paidReceipt?: CustomerDisplayPaidReceiptState | null;
}

interface ShownParts {
  receipt: CustomerDisplayReceiptSnapshot | null;
  checkout: CustomerDisplayCheckoutState | null;
  paidReceipt: CustomerDisplayPaidReceiptState | null;
}

const NOTHING: ShownParts = { receipt: null, checkout: null, paidReceipt: null };

/** Tells the customer displays what the selling till shows. The newest state wins; those in between may be left out. */
export class DisplayUplink {
  private isRunning = false;
  private parts = NOTHING;
  /** Of the parts last recorded; at first one that no parts have. */
  private signature = "";
  private lastSeq = 0;
  private timer: ReturnType<typeof setTimeout> | undefined;
  /** The server has shown that it knows no displays. */
  private isUnsupported = false;
  /** Displays that are to forget the last customer before this till speaks to another one. */
  private targetsToClear = new Set<WireTarget>();
  private readonly pushing = new SingleRun(() => this.pushAll());
  private readonly retry = new GrowingPause(RETRY_PAUSES_MS, () => this.flush());

  start(): void {
    this.isRunning = true;
  }

  /** From now on nothing here reads the database. */
  stop(): void {
    this.isRunning = false;
    this.cancelTimer();
  }

  publish({ receipt, checkout, paidReceipt }: MainDisplayState): void {
    if (!this.isRunning || isCustomerDisplayMode()) return;
    const { parts } = this;
    const next: ShownParts = {
      receipt: receipt === undefined ? parts.receipt : buildCustomerDisplayReceiptSnapshot(receipt),
      checkout: checkout === undefined ? parts.checkout : checkout,
      paidReceipt: paidReceipt === undefined ? parts.paidReceipt : paidReceipt,
    };
    const signature = JSON.stringify(next);
    if (signature === this.signature) return;
    this.parts = next;
    this.signature = signature;
    clearTimeout(this.timer);
    this.timer = setTimeout(this.flush, UPLINK_DEBOUNCE_MS);
  }

  /** Sends the present state, also when the displays were told it before. */
  readonly flush = (): void => {
    this.cancelTimer();
    if (!this.isUnsupported) void this.pushing.start();
  };

  cancelTimer(): void {
    clearTimeout(this.timer);
    this.retry.cancel();
  }

  /** The server, or what it can do, may be another one. */
  forgetUnsupported(): void {
    this.isUnsupported = false;
  }

  clear(target: WireTarget): void {
    this.targetsToClear.add(target);
  }

  /** Whether a display may show something else than it would by itself. */
  hasShownAnything(): boolean {
    return this.lastSeq > 0 || !isCustomerDisplayOn() || Object.values(this.parts).some((part) => part !== null);
  }

  private async pushAll(): Promise<void> {
    for (const target of this.targetsToClear) {
      // Otherwise once the server can be reached.
      if (await this.push(target, NOTHING)) this.targetsToClear.delete(target);
    }
    if (!this.isRunning) return;
    // What has changed meanwhile goes with this push.
    this.cancelTimer();
    const isDone = await this.push(normalizeTargetForWire(getCustomerDisplayTargetId()), this.parts);
    if (isDone && this.targetsToClear.size === 0) this.retry.reset();
    // Until the next change, a display would go on showing a receipt as open that is paid.
    else if (this.getUrl()) this.retry.start();
  }

  /** Null while this till has no displays to speak to. */
  private getUrl(): string | null {
    return this.isRunning && !isCustomerDisplayMode() ? getRelayUrl() : null;
  }

  /** False when it is worth another try. */
  private async push(targetTerminalId: WireTarget, parts: ShownParts): Promise<boolean> {
    const url = this.getUrl();
    if (!url) return false;
    const now = Date.now();
    this.lastSeq = Math.max(now, this.lastSeq + 1);
    const updatedAt = new Date(now).toISOString();
    const state = { targetTerminalId, displayOn: isCustomerDisplayOn(), seq: this.lastSeq, updatedAt, ...parts };
    dispatchCustomerDisplayState({ uplinkSending: true });
    try {
      await pushCustomerDisplayState(url, state);
      this.isUnsupported = false;
      dispatchCustomerDisplayState({ uplinkSending: false, lastUplinkAt: Date.now(), lastUplinkError: null });
      return true;
    } catch (error) {
      if (isRelayMissing(error, targetTerminalId)) this.isUnsupported = true;
      const lastUplinkError = errorMessage(error, t("customerDisplay.uplinkFailed"));
      dispatchCustomerDisplayState({ uplinkSending: false, lastUplinkError });
      return isRefused(error);
    }
  }
}

function isRefused(error: unknown): boolean {
  const { status = 0 } = error as { status?: number };
  return status >= 400 && status < 500;
}

/** For a single display, the status may also mean that the server doesn't know that one. */
function isRelayMissing(error: unknown, target: WireTarget): boolean {
  const isNotFound = (error as { status?: number }).status === 404;
  return isNotFound && (target === null || /no http resource|cannot post/i.test(errorMessage(error)));
}
