/*
 * A side panel that searches orders and opens the chosen one, either as its existing receipt or as
 * an order to make into one. OrderSearch holds the terms, results, error and selected order; the
 * form writes the terms and starts the search, and the results are drawn from the same state.
 * Choosing a row either opens a receipt at once or selects the order, which puts OrderPreview in
 * place of the form and list. Receipts are looked up again at each press, because a row or preview
 * may be older than the receipt.
 */
import { memo, use } from "react";
import { ScrollView, StyleSheet, View } from "react-native";
import { trimmedText } from "../base/values";
import { formatMoney } from "../i18n";
import { LocaleContext } from "../i18n/providers";
import { findReceiptForOrder } from "../sales/receipt-queries";
import type { Receipt, SyncOrder } from "../sales/types";
import { BottomButton, BottomButtonBar } from "../tiles/footer-tiles";
import { VirtualRows } from "../tiles/virtual-rows";
import { AppTextInput } from "../widgets/app-text-input";
import { ErrorText } from "../widgets/error-text";
import { ActivityIndicator, Text, useAppTheme } from "../widgets/kit";
import { useStateHolder } from "../widgets/use-state-holder";
import { OrderPreview } from "./order-preview";
import { OrderSearch, orderLabel, readOrderGoods } from "./order-search";
import { EmptyText } from "./paged-rows";
import { PanelFrame, type SidePanelProps } from "./panel-frame";
import { LIST_ROW_HEIGHT, ListRow, ReceiptNumbers } from "./receipt-list-item";
import { receiptStatusLabel, receiptWhen, statusColor } from "./receipt-texts";
import { useLentAction } from "./use-lent-action";

export interface OrderSearchPanelProps extends SidePanelProps {
  /** A receipt that exists already, or an order to make into one. */
  onOpenReceipt: (found: Receipt | SyncOrder) => void;
}

export function OrderSearchPanel({ documentScroll, onClose, onBindBack, onOpenReceipt }: OrderSearchPanelProps) {
  const { t } = use(LocaleContext);
  const [search, state] = useStateHolder(() => new OrderSearch());
  const { selected } = state;
  // Goes back one step: from the preview to the results, and from there out of the panel. The
  // frame's Close tile, the preview's Back button and the action lent through onBindBack share it,
  // so they can't disagree.
  const goBack = () => (selected ? search.setState({ selected: null }) : onClose());
  const isCloseHeld = useLentAction(onBindBack, goBack);
  // Closes the whole panel, even from the preview, where goBack would only return to the list.
  const open = (found: Receipt | SyncOrder) => {
    onOpenReceipt(found);
    onClose();
  };
  /** The receipt may have been made since the order was drawn. */
  const choose = (order: SyncOrder) => {
    // An order that has a receipt skips the preview; only one without a receipt is selected.
    const receipt = findReceiptForOrder(order);
    if (receipt) open(receipt);
    else search.setState({ selected: order });
  };
  // The search state lives in this component and not in the form, so the terms and results are
  // still there when the preview gives way to them again.
  return (
    <PanelFrame
      documentScroll={documentScroll}
      title={t("receipt.orderSearchTitle", "Search order")}
      testID="panel-order-search"
      onClose={goBack}
      isCloseHeld={isCloseHeld}
    >
      {selected ? (
        <OrderPreview
          order={selected}
          documentScroll={documentScroll}
          onOpen={() => open(findReceiptForOrder(selected) ?? selected)}
          onBack={goBack}
        />
      ) : (
        <>
          <SearchForm search={search} state={state} />
          <Results search={state} documentScroll={documentScroll} onChoose={choose} />
        </>
      )}
    </PanelFrame>
  );
}

/**
 * Taken from getState, so it follows the state's definition, which order-search.ts keeps to
 * itself.
 */
type SearchState = ReturnType<OrderSearch["getState"]>;

function SearchForm({ search, state }: { search: OrderSearch; state: SearchState }) {
  const { t } = use(LocaleContext);
  const { isLoading, results, error, isServerError } = state;
  // The name is both the key in the state and the end of the testID: typing in "orderQuery"
  // changes that entry alone, and the field is found as "order-search-orderQuery". Submitting from
  // either field starts the same search as the button.
  const drawField = (name: "orderQuery" | "customerQuery", label: string) => (
    <View style={styles.field}>
      <AppTextInput
        label={label}
        value={state[name]}
        onChangeText={(text) => search.setState({ [name]: text })}
        autoCapitalize="none"
        autoCorrect={false}
        onSubmitEditing={search.search}
        testID={`order-search-${name}`}
      />
    </View>
  );
  // Only a server's own text gets the explanation beside it; the message about a missing pairing
  // is already written for the cashier. canSearch asks the holder directly, so this form relies on
  // being redrawn with each new state. Reset is offered once there are results or an error to
  // remove.
  return (
    <View style={styles.form}>
      <View style={styles.fields}>
        {drawField("orderQuery", t("receipt.orderSearchLabel", "Order / article"))}
        {drawField("customerQuery", t("receipt.orderSearchCustomerLabel", "Customer no."))}
      </View>
      <ErrorText
        text={error}
        explanation={isServerError ? t("receipt.orderSearchFailed", "Order search failed") : ""}
        testID="order-search-error"
      />
      <BottomButtonBar>
        <BottomButton
          icon="magnify"
          label={t("receipt.orderSearchAction", "Search")}
          tone="primary"
          loading={isLoading}
          disabled={!search.canSearch()}
          onPress={search.search}
          testID="order-search-start"
        />
        <BottomButton
          icon="backup-restore"
          label={t("receipt.orderSearchReset", "Reset")}
          disabled={!results && !error}
          onPress={search.reset}
          testID="order-search-reset"
        />
      </BottomButtonBar>
    </View>
  );
}

interface ResultsProps {
  search: SearchState;
  documentScroll: boolean;
  onChoose: (order: SyncOrder) => void;
}

function Results({ search: { results, isLoading }, documentScroll, onChoose }: ResultsProps) {
  const { t } = use(LocaleContext);
  // Loading is checked first, so the results of an earlier search are hidden while a new one runs.
  if (isLoading) {
    return <ActivityIndicator accessibilityLabel={t("common.loading", "Loading")} style={styles.busy} />;
  }
  // Null means that no search has brought results yet, while an empty list is an answer: the two
  // get different texts.
  if (!results) return <EmptyText text={t("receipt.orderSearchNoQuery", "Enter a search term to find orders.")} />;
  if (results.length === 0) return <EmptyText text={t("receipt.orderSearchNoResults", "No orders found.")} />;
  const rows = (
    <VirtualRows
      items={results}
      rowHeight={LIST_ROW_HEIGHT}
      place="orders"
      renderRow={(order) => <OrderRow order={order} onChoose={onChoose} />}
    />
  );
  // The page scrolls by itself, so a second scrolling area inside it is left out.
  if (documentScroll) return rows;
  // With "handled", a tap on a row reaches the row while the keyboard is open, instead of only
  // closing the keyboard.
  return (
    <ScrollView style={styles.results} keyboardShouldPersistTaps="handled">
      {rows}
    </ScrollView>
  );
}

interface OrderRowProps {
  order: SyncOrder;
  onChoose: (order: SyncOrder) => void;
}

/** Drawn once: each drawing looks for the order's receipt in the store. */
const OrderRow = memo(
  function OrderRow({ order, onChoose }: OrderRowProps) {
    // The comparison below looks at the order alone, so a row keeps the onChoose and the receipt
    // of its last drawing. A receipt made later doesn't change the row, but choose looks it up
    // again when pressed and opens it all the same.
    const receipt = findReceiptForOrder(order);
    const { colors } = useAppTheme();
    return (
      <ListRow
        accessibilityLabel={receipt?.id ?? orderLabel(order)}
        onPress={() => onChoose(order)}
        end={
          <Text variant="titleLarge" aria-hidden style={{ color: colors.primary }}>
            ›
          </Text>
        }
      >
        {receipt ? <KnownOrder receipt={receipt} order={order} /> : <NewOrder order={order} />}
      </ListRow>
    );
  },
  (before, after) => before.order === after.order,
);

function KnownOrder({ receipt, order }: { receipt: Receipt; order: SyncOrder }) {
  const { t } = use(LocaleContext);
  const theme = useAppTheme();
  // The amount shown is the receipt's total, so the receipt's currency comes first; the order's,
  // and then EUR, step in only when it is empty.
  const currency = receipt.currency || order.currencyIso || "EUR";
  // The status is nested inside the line's text: it gets its own colour, yet the whole is still
  // cut off as one line.
  return (
    <>
      <ReceiptNumbers receipt={receipt} />
      <Text variant="bodySmall" numberOfLines={1} style={{ color: theme.colors.onSurfaceVariant }}>
        {`${receiptWhen(receipt)} · `}
        <Text style={{ color: statusColor(receipt.status, theme) }}>{receiptStatusLabel(receipt, t)}</Text>
        {` · ${formatMoney(receipt.total, { currency })}`}
      </Text>
    </>
  );
}

function NewOrder({ order }: { order: SyncOrder }) {
  const { colors } = useAppTheme();
  // The order's items are converted just for the sum, at each drawing of the row; the comparison
  // in OrderRow keeps that rare.
  const { total, currency } = readOrderGoods(order);
  const sum = formatMoney(total, { currency });
  // The label is hidden from screen readers because the row already carries it as its
  // accessibilityLabel. An empty shipping name is dropped before joining, so the line then starts
  // with the sum and not with a dot.
  return (
    <>
      <Text aria-hidden variant="bodyLarge" numberOfLines={1}>
        {orderLabel(order)}
      </Text>
      <Text variant="bodySmall" numberOfLines={1} style={{ color: colors.onSurfaceVariant }}>
        {[trimmedText(order.shippingName), sum].filter(Boolean).join(" · ")}
      </Text>
    </>
  );
}

const styles = StyleSheet.create({
  form: { gap: 8, paddingTop: 8, paddingBottom: 8 },
  fields: { flexDirection: "row", gap: 8 },
  field: { flex: 1, minWidth: 0 },
  busy: { paddingVertical: 24 },
  results: { flex: 1 },
});
