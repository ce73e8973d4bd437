/*
 * Shows a list of receipts in a panel frame: current ones, parked ones or those of one day
 * closing. A ReceiptListing does the loading, searching and mailing; this component hands it the
 * source, draws its state and passes taps back. The listing's pages hold a state of their own,
 * which PagedRows draws and which tells here whether loading has settled. Which buttons appear
 * depends on the kind of list.
 */
import { use, useEffect, useRef, useSyncExternalStore } from "react";
import { StyleSheet, type TextInput, View } from "react-native";
import { isReconciliationEmailConfigured } from "../backup/mail/delivery";
import { LocaleContext } from "../i18n/providers";
import type { ReceiptListRow } from "../sales/types";
import { BottomButton } from "../tiles/footer-tiles";
import { AppTextInput } from "../widgets/app-text-input";
import { useStateHolder } from "../widgets/use-state-holder";
import { PagedRows } from "./paged-rows";
import { PanelFrame } from "./panel-frame";
import { LIST_ROW_HEIGHT, ReceiptListItem } from "./receipt-list-item";
import { isSearchReady, ReceiptListing, type ReceiptSource, searchTerms } from "./receipt-listing";

/** Once the field stands where it belongs: a phone's keyboard moves the page. */
const FOCUS_DELAY_MS = 50;

export interface ReceiptListProps extends ReceiptSource {
  documentScroll: boolean;
  /** A change reads the list anew. */
  refreshKey: number;
  onOpenReceipt: (entry: ReceiptListRow) => void;
  /** Day closings of the past. Given, the list can be searched, too. */
  onOpenPrevious?: () => void;
  onMessage: (text: string) => void;
  onPrint?: () => void;
  isPrintHeld: boolean;
  onClose: () => void;
  isCloseHeld: boolean;
}

export function ReceiptList(props: ReceiptListProps) {
  const { parkedOnly = false, reconciliationId = null, historyMonthsAgo, historyYearsAgo, refreshKey } = props;
  const { documentScroll, onOpenReceipt, onOpenPrevious, onMessage, onClose, isCloseHeld } = props;
  const { t } = use(LocaleContext);
  const [listing, { isSearchOpen, query, isMailing }] = useStateHolder(() => new ReceiptListing());
  // The pages are a separate state holder, so the listing's own state doesn't report their
  // changes. Picking out the one boolean means that this subscription redraws the list when it
  // flips, not with each page that arrives.
  const isSettled = useSyncExternalStore(listing.pages.subscribe, () => listing.pages.getState().isSettled);
  const isClosing = reconciliationId !== null;

  // biome-ignore lint/correctness/useExhaustiveDependencies: the key stands for changed receipts
  useEffect(() => {
    // Each part of the source is a dependency by itself, since an object built during render would
    // be new each time and load the list again without end. refreshKey isn't passed on; its change
    // alone triggers the reload.
    void listing.load({ parkedOnly, reconciliationId, historyMonthsAgo, historyYearsAgo });
  }, [listing, parkedOnly, reconciliationId, historyMonthsAgo, historyYearsAgo, refreshKey]);
  // Returns stop without calling it: React runs it as the cleanup when the list goes away. It is
  // called detached, so it must work without `this`.
  useEffect(() => listing.stop, [listing]);

  // The order matters. A search that is too short gets the hint even if nothing has settled; then
  // the text stays blank until loading has settled, so that "No matching receipts." can't flash up
  // during a search. An empty list of current receipts or of a closing stays without words.
  const getEmptyText = () => {
    if (isSearchOpen && !isSearchReady(searchTerms(query))) {
      return t("receipt.searchHint", "Type at least 3 characters to search.");
    }
    if (!isSettled) return "";
    if (isSearchOpen) return t("receipt.noSearchResults", "No matching receipts.");
    return parkedOnly ? t("receipt.noParkedReceipts", "No parked receipts.") : "";
  };
  // The closing is tested before parkedOnly, so it wins if both are given; the testID below
  // follows the same order.
  const title = isClosing
    ? t("recon.receiptsTitle", "Receipts #{{id}}", { id: reconciliationId })
    : parkedOnly
      ? t("receipt.parkedTitle", "Parked receipts")
      : t("receipt.allReceiptsTitle", "Current receipts");

  // A closing offers print and mail. Other lists offer search and previous together, and just when
  // onOpenPrevious is given; without it there are no actions. The mail button is disabled while a
  // mail is under way, which keeps a second press from sending another, and it is merely muted
  // when no mail is set up, so it can still be pressed.
  return (
    <PanelFrame
      documentScroll={documentScroll}
      title={title}
      testID={isClosing ? "panel-closing-receipts" : parkedOnly ? "panel-parked-receipts" : "panel-receipts"}
      onClose={onClose}
      isCloseHeld={isCloseHeld}
      actions={
        isClosing
          ? [
              <BottomButton
                key="print"
                icon="printer"
                label={t("recon.print", "Print")}
                tone="primary"
                active={props.isPrintHeld}
                onPress={() => props.onPrint?.()}
                testID="closing-print"
              />,
              <BottomButton
                key="mail"
                icon="email-outline"
                label={isMailing ? t("receipt.processing", "Processing…") : t("recon.sendEmail", "Send email")}
                tone="primary"
                loading={isMailing}
                disabled={isMailing}
                muted={!isReconciliationEmailConfigured()}
                onPress={() => listing.mailReport(onMessage)}
                testID="closing-mail"
              />,
            ]
          : onOpenPrevious && [
              <BottomButton
                key="search"
                icon={isSearchOpen ? "close" : "magnify"}
                label={isSearchOpen ? t("pos.closeSearch", "Close search") : t("receipt.searchLink", "Search")}
                tone={isSearchOpen ? "primary" : "neutral"}
                onPress={listing.toggleSearch}
                testID="receipts-search"
              />,
              <BottomButton
                key="previous"
                icon="history"
                label={t("receipt.previousLink", "Previous")}
                onPress={onOpenPrevious}
                testID="receipts-previous"
              />,
            ]
      }
    >
      {isSearchOpen && <SearchField query={query} onType={listing.type} />}
      <PagedRows
        pages={listing.pages}
        rowHeight={LIST_ROW_HEIGHT}
        documentScroll={documentScroll}
        emptyText={getEmptyText()}
        renderRow={(receipt) => <ReceiptListItem receipt={receipt} onPress={onOpenReceipt} />}
      />
    </PanelFrame>
  );
}

/**
 * Mounted just while the search is open, so the focus effect runs once for each opening. The text
 * itself lives in the listing, and the field only shows it and reports typing.
 */
function SearchField({ query, onType }: { query: string; onType: (query: string) => void }) {
  const { t } = use(LocaleContext);
  const field = useRef<TextInput>(null);
  useEffect(() => {
    const timer = setTimeout(() => field.current?.focus(), FOCUS_DELAY_MS);
    // Closing the search within the 50 ms cancels the pending focus.
    return () => clearTimeout(timer);
  }, []);
  const placeholder = t("receipt.searchPlaceholder", "Receipt # or article…");
  return (
    <View style={styles.search}>
      <AppTextInput
        ref={field}
        aria-label={placeholder}
        placeholder={placeholder}
        value={query}
        onChangeText={onType}
        returnKeyType="search"
        autoCapitalize="none"
        autoCorrect={false}
        disableAutofill
        testID="receipts-search-field"
      />
    </View>
  );
}

const styles = StyleSheet.create({ search: { paddingBottom: 8 } });
