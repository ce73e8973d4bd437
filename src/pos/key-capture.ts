import { searchLog } from "../sales/catalog/catalog-search";
import { isCustomerDisplayMode } from "../storage/settings/customer-display";
import { onShowroomBarcodeScan } from "../storage/showroom";
import { playErrorSound } from "../widgets/error-sound";
import { SCANNER_PAUSE_MS, SHORTEST_SCAN } from "../widgets/scanner-pace";
import type { CatalogSearchApi } from "./catalog/catalog-controller";
import { isOnlyPaidReceiptOpen, isScanRefused, type PosState } from "./pos-state";

const FIELDS = ["INPUT", "TEXTAREA", "SELECT"];
const DIGIT = /^[0-9]$/;
/** No scanner stops for so long within a code. */
const NEXT_CODE_MS = 500;

/** Scanners type like keyboards: digits, then Enter. What is typed outside of any field belongs to the catalog. */
export class KeyCapture {
  private catalog: CatalogSearchApi | null = null;
  private scannedDigits = "";
  /** Since the last longer pause. */
  private run = { from: 0, startMs: 0, lastMs: 0 };
  private lostDigitAtMs = Number.NEGATIVE_INFINITY;
  private isWalkingWithTab = false;

  constructor(private readonly state: PosState) {}

  readonly connectCatalog = (catalog: CatalogSearchApi): void => {
    this.catalog = catalog;
  };

  /** Ahead of the page's own handlers: a scanner's Enter must not press the button that has the focus. */
  readonly attach = (): void => window.addEventListener("keydown", this.onKeyDown, { capture: true });

  readonly detach = (): void => {
    window.removeEventListener("keydown", this.onKeyDown, { capture: true });
    this.forgetDigits();
  };

  forgetDigits(): void {
    this.scannedDigits = "";
  }

  readonly toggleSearch = (): void => this.openSearch(!this.state.get().catalogSearchOpen, "button");

  readonly closeSearch = (): void => {
    this.forgetDigits();
    if (this.state.get().catalogSearchOpen) this.state.set({ catalogSearchOpen: false });
  };

  private openSearch(open: boolean, source: "button" | "spacebar"): void {
    this.forgetDigits();
    searchLog("toggle search", { open, source });
    this.state.set({ catalogSearchOpen: open });
  }

  private readonly onKeyDown = (event: KeyboardEvent): void => {
    if (isCustomerDisplayMode()) return;
    if (event.key !== "Enter" && event.key !== " ") this.isWalkingWithTab = event.key === "Tab";
    // Dialogs of other parts of the till are known to the page alone.
    const isUnderDialog = document.querySelector('[role="dialog"]') !== null;
    if (event.key === "Escape" && !isUnderDialog) {
      this.leaveSearch(event);
      return;
    }
    const isCovered = isUnderDialog || isScanRefused(this.state.get());
    if (isCovered) this.forgetDigits();
    const isShortcut = event.ctrlKey || event.metaKey || event.altKey;
    if (event.defaultPrevented || isShortcut || isEditable(event.target)) return;
    if (this.isOfLostCode(event, isCovered)) {
      take(event);
      return;
    }
    if (isCovered || this.pressesFocusedControl(event.key)) return;
    const isOfScan = DIGIT.test(event.key) || (event.key === "Enter" && this.scannedDigits !== "");
    if (isOnlyPaidReceiptOpen(this.state.get()) && !isOfScan) return;
    const act = this.findAction(event);
    if (!act) return;
    take(event);
    (document.activeElement as HTMLElement | null)?.blur();
    act();
  };

  /**
   * A code whose first digits came while the catalog was covered is lost as a whole: its rest would sell something
   * else, and its Enter would press whatever has the focus. Whoever scans looks at the goods, and hears it.
   */
  private isOfLostCode({ key, timeStamp }: KeyboardEvent, isCovered: boolean): boolean {
    const isRest = timeStamp - this.lostDigitAtMs < SCANNER_PAUSE_MS;
    const isLostDigit = DIGIT.test(key) && (isCovered || isRest);
    this.lostDigitAtMs = isLostDigit ? timeStamp : Number.NEGATIVE_INFINITY;
    const isEnd = key === "Enter" && isRest;
    if (isEnd) void playErrorSound();
    return isLostDigit || isEnd;
  }

  /** Who works without a mouse presses what Tab has led to. */
  private pressesFocusedControl(key: string): boolean {
    const isPress = key === "Enter" || key === " ";
    return isPress && this.isWalkingWithTab && document.activeElement?.matches(":focus-visible") === true;
  }

  private findAction({ key, timeStamp }: KeyboardEvent): (() => void) | undefined {
    if (DIGIT.test(key)) return () => this.addDigit(key, timeStamp);
    if (key === " ") {
      return () => {
        if (this.state.get().catalogSearchOpen) {
          this.forgetDigits();
          this.catalog?.focusSearch();
        } else this.openSearch(true, "spacebar");
      };
    }
    return key === "Enter" ? () => this.submit(timeStamp) : undefined;
  }

  private addDigit(digit: string, nowMs: number): void {
    const from = this.scannedDigits.length;
    if (nowMs - this.run.lastMs > NEXT_CODE_MS || from === 0) this.run = { from, startMs: nowMs, lastMs: nowMs };
    this.run.lastMs = nowMs;
    this.scannedDigits += digit;
  }

  /** A key brushed long before, or a code whose Enter got lost, must not make another code of the one scanned now. */
  private takeCode(nowMs: number): string {
    const latest = this.scannedDigits.slice(this.run.from);
    const isScan = latest.length >= SHORTEST_SCAN && nowMs - this.run.startMs < latest.length * SCANNER_PAUSE_MS;
    return isScan ? latest : this.scannedDigits;
  }

  private submit(nowMs: number): void {
    const code = this.takeCode(nowMs);
    this.forgetDigits();
    if (code) this.catalog?.submitBarcode(code);
    else if (this.state.get().catalogSearchOpen) this.catalog?.confirmSearchEnter();
  }

  private leaveSearch(event: KeyboardEvent): void {
    const hadDigits = this.scannedDigits !== "";
    const { catalogSearchOpen } = this.state.get();
    this.closeSearch();
    if (catalogSearchOpen) this.catalog?.clearSearch();
    if (catalogSearchOpen || hadDigits) take(event);
  }

  /** Whole codes, from a scanner that does not type. */
  listenToShowroom(isFocused: () => boolean): () => void {
    return onShowroomBarcodeScan((scanned) => {
      const state = this.state.get();
      const isBusy = isScanRefused(state) || state.cashCheckoutDisplay || state.checkoutBusy;
      if (isFocused() && !isBusy && !isCustomerDisplayMode()) this.catalog?.submitBarcode(scanned);
    });
  }
}

function take(event: KeyboardEvent): void {
  event.preventDefault();
  event.stopPropagation();
}

function isEditable(target: EventTarget | null): boolean {
  return target instanceof HTMLElement && (FIELDS.includes(target.tagName) || target.isContentEditable);
}
