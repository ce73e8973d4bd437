/*
 * Draws the sales screen from one PosController, which lives as long as the mounted body. The
 * components subscribe with usePosState to the parts of its state they show, and presses go
 * straight to the controller's actions, which change that state and so bring the next drawing. A
 * layout effect starts the controller and ends it through the function that start returns. Paper
 * of a paid receipt or a report lies over the fogged catalog, while dialogs and messages are drawn
 * beside the main view.
 */
import { useLayoutEffect, useState, useSyncExternalStore } from "react";
import { CurrencyContext } from "../i18n/currency-context";
import { CustomLineItemDialog } from "../receipt/custom-line-dialog";
import { ProductOptionsDialog } from "../receipt/product-options-dialog";
import { collectOptionalProductOptions } from "../sales/line-operations";
import { resolveReceiptCurrency } from "../sales/receipt-lifecycle";
import { onSettingsSaved } from "../storage/settings-store";
import { EscPosBitmapOverlay, PaidReceiptOverlay } from "../tiles/paid-receipt-overlay";
import { AppSnackbar } from "../widgets/app-snackbar";
import type { ScreenNavigation } from "../widgets/navigation";
import { useAfterFrame } from "../widgets/use-after-frame";
import { CatalogGrid } from "./catalog/catalog-grid";
import { MainView } from "./main-view";
import { PosController, type PosHost } from "./pos-controller";
import { ReceiptSideContent } from "./receipt-side-content";
import { isCatalogFogged, isPaidReceiptViewed, isReportShown } from "./side-panels";
import { StatusInfoDialog } from "./status-info-dialog";
import { usePosState } from "./use-pos-state";

export type { PosBodyApi } from "./pos-controller";

export interface PosBodyProps extends PosHost {
  /**
   * Wider than the two functions PosHost picks, since SalesCatalog takes the whole
   * ScreenNavigation.
   */
  navigation: ScreenNavigation;
}

/** Receipt and catalog below the app bar. Each part draws again only for what it shows. */
export function PosBody({ navigation, onBodyApi, onPaymentActiveChange }: PosBodyProps) {
  // The initialiser runs once per mount, so state, actions and handlers keep their identity and
  // the start effect isn't run again by a mere redraw.
  const [pos] = useState(() => new PosController());
  // Kept as the same element objects, so that React passes over both parts when only fog or paper
  // changes. They draw again through their own subscriptions.
  const [parts] = useState(() => ({
    receiptSide: <ReceiptSideContent pos={pos} />,
    catalog: <SalesCatalog pos={pos} navigation={navigation} />,
  }));
  // Read again after settings are saved. It travels by context because the kept elements above
  // would not pass on a changed prop.
  const currency = useSyncExternalStore(onSettingsSaved, resolveReceiptCurrency);
  const isFogged = usePosState(pos, isCatalogFogged);
  // The panel beside the paper is painted first: it tells the change to give.
  const paidReceipt = useAfterFrame(
    usePosState(pos, (state) => (isPaidReceiptViewed(state) ? state.viewedReceipt : null)),
  );
  // Shown without waiting for a frame, unlike the paid receipt, which also goes first should both
  // be there.
  const report = usePosState(pos, (state) => (isReportShown(state) ? state.reconReportImage : null));
  const { back, print, goBack, printReport } = pos.panels;

  // Ahead of the first paint, which then shows the receipt that was left open.
  useLayoutEffect(
    () => pos.start({ navigation, onBodyApi, onPaymentActiveChange }),
    [pos, navigation, onBodyApi, onPaymentActiveChange],
  );

  // Both papers share the press feedback; only the press itself differs, printing either the
  // receipt or the report.
  const paper = { onPressIn: print.pressIn, onPressOut: print.pressOut };
  return (
    <CurrencyContext value={currency}>
      <MainView
        {...parts}
        fog={isFogged}
        onFogPress={goBack}
        onFogPressIn={back.pressIn}
        onFogPressOut={back.pressOut}
        overFog={
          paidReceipt ? (
            <PaidReceiptOverlay receipt={paidReceipt} onPress={print.press} {...paper} />
          ) : (
            report && <EscPosBitmapOverlay image={report} onPress={printReport} {...paper} />
          )
        }
      />
      <SalesDialogs pos={pos} />
      <StatusInfoDialog />
    </CurrencyContext>
  );
}

function SalesCatalog({ pos, navigation }: { pos: PosController; navigation: ScreenNavigation }) {
  const { keys, receipts } = pos;
  // The only state read here, so a line added to the receipt doesn't draw the catalog again.
  const searchOpen = usePosState(pos, (state) => state.catalogSearchOpen);
  return (
    <CatalogGrid
      navigation={navigation}
      searchOpen={searchOpen}
      onToggleSearch={keys.toggleSearch}
      onSearchClose={keys.closeSearch}
      onSearchApi={keys.connectCatalog}
      onAddLineTilePress={receipts.openCustomLineDialog}
      onCreateFromSearch={receipts.addUnknownItem}
      onItemPress={receipts.addProduct}
    />
  );
}

function SalesDialogs({ pos }: { pos: PosController }) {
  const { state, receipts } = pos;
  const isCustomLineOpen = usePosState(pos, ({ customLineDialogOpen }) => customLineDialogOpen);
  // The product is also the dialog's open flag: null closes it, and no options are collected then.
  const product = usePosState(pos, ({ pendingOptionsProduct }) => pendingOptionsProduct);
  const message = usePosState(pos, ({ snackbar }) => snackbar);
  // Used as the snackbar's key: when the same text is shown twice, the count goes from, say, 4 to
  // 5 and a fresh snackbar replaces the one about to go.
  const messageCount = usePosState(pos, ({ snackbarCount }) => snackbarCount);
  const messageStays = usePosState(pos, ({ snackbarStays }) => snackbarStays);
  // Made once, so the dialogs get the same handlers each time. Dismissing a message goes through
  // showMessage, which also clears snackbarStays; emptying the text alone would leave that flag
  // set.
  const [close] = useState(() => ({
    customLine: () => state.set({ customLineDialogOpen: false }),
    message: () => state.showMessage(""),
  }));
  return (
    <>
      <CustomLineItemDialog visible={isCustomLineOpen} onAdd={receipts.addCustomLine} onDismiss={close.customLine} />
      <ProductOptionsDialog
        visible={product !== null}
        product={product}
        options={product && collectOptionalProductOptions(product)}
        onConfirm={receipts.confirmProductOptions}
        onDismiss={receipts.dismissProductOptions}
      />
      <AppSnackbar
        key={messageCount}
        visible={message !== ""}
        onDismiss={close.message}
        duration={messageStays ? Number.POSITIVE_INFINITY : undefined}
      >
        {message}
      </AppSnackbar>
    </>
  );
}
