/*
 * Decides what a list of receipts shows and hands the reading to PagedList, whose pages the view
 * reads directly. load is the centre: it takes the plain list, an empty one or a search, depending
 * on the state that type and toggleSearch have set before. The source given last is remembered,
 * for later loads as well as for mailReport. An owner that goes away calls stop, or a waiting
 * search would still run.
 */
import { sendReconciliationEmail } from "../backup/mail/closing-mail";
import { isReconciliationEmailConfigured } from "../backup/mail/delivery";
import { StateHolder } from "../base/state-holder";
import { errorMessage } from "../base/values";
import { t } from "../i18n";
import { queryReceiptsPage } from "../sales/receipt-queries";
import { historyLookbackCutoffIso } from "../sales/reconciliation";
import type { ReceiptListRow } from "../sales/types";
import { PagedList } from "./paged-list";

/**
 * Each keystroke starts this wait anew, so quick typing leads to one query.
 */
const SEARCH_DELAY_MS = 80;
/** One word as long as this keeps a search from matching nearly everything. */
const MIN_TERM_LENGTH = 3;

/**
 * parkedOnly and reconciliationId narrow the plain list. A search leaves both out and goes by the
 * two lookback values instead.
 */
export interface ReceiptSource {
  parkedOnly?: boolean;
  reconciliationId?: number | null;
  /** How far back a search reaches. */
  historyMonthsAgo?: number;
  historyYearsAgo?: number;
}

/**
 * " te  krä " gives ["te", "krä"]. Splitting an empty text gives one empty word, which the filter
 * removes.
 */
export const searchTerms = (text: string): string[] => text.trim().split(/\s+/).filter(Boolean);

/**
 * One long word is enough; shorter ones beside it are still handed to the query.
 */
export const isSearchReady = (terms: readonly string[]): boolean =>
  terms.some((term) => term.length >= MIN_TERM_LENGTH);

interface ListingState {
  isSearchOpen: boolean;
  query: string;
  isMailing: boolean;
}

/** The receipts of one list, the search in it, and the mail of its day closing. */
export class ReceiptListing extends StateHolder<ListingState> {
  readonly pages = new PagedList<ReceiptListRow>("[ReceiptList] loadReceipts error:");
  private source: ReceiptSource = {};
  private searchTimer: ReturnType<typeof setTimeout> | undefined;

  constructor() {
    super({ isSearchOpen: false, query: "", isMailing: false });
  }

  readonly load = (source = this.source): Promise<void> => {
    this.source = source;
    // This load already answers for the latest text, so a search still waiting would only ask
    // again.
    clearTimeout(this.searchTimer);
    const { isSearchOpen, query } = this.getState();
    const { parkedOnly, reconciliationId, historyMonthsAgo, historyYearsAgo } = source;
    // The place comes from PagedList, so the same function serves the first page and the later
    // ones.
    if (!isSearchOpen) return this.pages.load((place) => queryReceiptsPage({ parkedOnly, reconciliationId, ...place }));
    const terms = searchTerms(query);
    if (!isSearchReady(terms)) {
      this.pages.clear();
      return Promise.resolve();
    }
    const sinceIso = historyLookbackCutoffIso(historyMonthsAgo, historyYearsAgo);
    return this.pages.load((place) => queryReceiptsPage({ terms, sinceIso, ...place }), query);
  };

  /**
   * The timer calls load without a source, which makes it use the remembered one. The text is read
   * from the state when the timer fires, not when it is set.
   */
  readonly type = (query: string): void => {
    this.setState({ query });
    this.pages.expectOther();
    clearTimeout(this.searchTimer);
    this.searchTimer = setTimeout(this.load, SEARCH_DELAY_MS);
  };

  /**
   * The state has to change before load reads it. Opening starts with no text and so empties the
   * list; closing brings the plain list back.
   */
  readonly toggleSearch = (): void => {
    this.setState({ isSearchOpen: !this.getState().isSearchOpen, query: "" });
    void this.load();
  };

  readonly stop = (): void => clearTimeout(this.searchTimer);

  /**
   * Does nothing for a list without a day closing or while a mail is under way. Each other call
   * ends in one message.
   */
  readonly mailReport = async (onMessage: (text: string) => void): Promise<void> => {
    const { reconciliationId } = this.source;
    if (reconciliationId == null || this.getState().isMailing) return;
    const notConfigured = t("email.reconciliationNotConfigured");
    if (!isReconciliationEmailConfigured()) {
      onMessage(notConfigured);
      return;
    }
    // Set before the first await, so a second press in the meantime finds it and returns.
    this.setState({ isMailing: true });
    try {
      // A falsy answer is told as not configured, just like the check above; a thrown error gets
      // its own text.
      onMessage((await sendReconciliationEmail(reconciliationId)) ? t("email.reconciliationSent") : notConfigured);
    } catch (error) {
      onMessage(errorMessage(error, t("email.reconciliationSendFailed")));
    } finally {
      this.setState({ isMailing: false });
    }
  };
}
