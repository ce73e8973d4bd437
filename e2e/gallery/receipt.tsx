/*
 * Shows the receipt panel in the till's main view, with the query's parameters deciding what is on
 * the receipt. The till is filled once, when the scene first renders; after that each button or
 * panel callback runs a sales operation on the current receipt and puts the result into state.
 * Callbacks that would leave the panel, such as payment or parking, are only written to a log on
 * the page, where a test can read them.
 */
import { useState } from "react";
import { Text, View } from "react-native";
import { MainView, useStackedLayout } from "../../src/pos/main-view";
import { CustomLineItemDialog } from "../../src/receipt/custom-line-dialog";
import { ProductOptionsDialog } from "../../src/receipt/product-options-dialog";
import { ReceiptPanel } from "../../src/receipt/receipt-panel";
import { upsertCustomers } from "../../src/sales/catalog/customers";
import { addCustomLineToReceipt, deleteReceiptLine, updateReceiptLine } from "../../src/sales/line-operations";
import { createOpenReceipt, setReceiptCustomer } from "../../src/sales/receipt-lifecycle";
import { roundUpSmoothTotalOnReceipt } from "../../src/sales/smoothing";
import { resetTill } from "../../src/sales/testing";
import type { Receipt } from "../../src/sales/types";
import { saveAdminSettings } from "../../src/storage/settings/admin";
import { BottomButton } from "../../src/tiles/footer-tiles";
import { elevateToAdmin } from "../../src/widgets/admin-gate";

/**
 * Chosen for their edge cases: a long name, a quantity above one, a rebate, a price still to be
 * entered, and a negative quantity.
 */
const GOODS = [
  { name: "Roggenmischbrot mit Sonnenblumenkernen, geschnitten", price: 4.35, taxRate: 7 },
  { name: "Laugenbrezel", price: 0.95, qty: 4, taxRate: 7 },
  { name: "Café crème, groß", price: 3.6, taxRate: 19, rebatePct: 10 },
  { name: "Geschenkkorb nach Wunsch", price: null, taxRate: 19 },
  { name: "Pfandflasche", price: 0.25, qty: -2, taxRate: 19 },
];

function fillTill(lineCount: number, params: URLSearchParams): Receipt {
  // Comes first, so that the settings, customers and receipt below go into an empty till.
  resetTill();
  if (params.has("pin")) saveAdminSettings({ adminPin: params.get("pin")!, requireAdminToCreateCustomer: true });
  // Numbers count up from 10000 and names repeat after four. The customer 10007 set below is index
  // 7, "Bäckerei am Markt" with an empty first name, so "customers" must be at least 8 when
  // "customer" is given.
  upsertCustomers(
    Array.from({ length: Number(params.get("customers") ?? 400) }, (_, index) => ({
      _id: index,
      customerNumber: 10_000 + index,
      lastname: ["Schröder", "Yılmaz", "Nowak", "Bäckerei am Markt"][index % 4],
      firstname: ["Anneliese", "Emre", "Zofia", ""][index % 4],
    })),
  );
  let receipt = createOpenReceipt();
  // A given price replaces the whole list, so each line is the same tea at that price.
  const goods = params.has("price") ? [{ name: "Tee", price: Number(params.get("price")), taxRate: 7 }] : GOODS;
  for (let index = 0; index < lineCount; index++) {
    const rebatePct = Number(params.get("rebate") ?? 0);
    // The goods are spread last, so their own values win: with rebate=20 the Laugenbrezel gets 20
    // percent, but the Café crème keeps its 10. The sixth line starts the list over.
    receipt = addCustomLineToReceipt(receipt, { qty: 1, rebatePct, ...goods[index % goods.length]! });
  }
  if (params.has("customer")) receipt = setReceiptCustomer(receipt.id, "10007");
  // Set by hand, as no TSE runs here. It and the pending status exist only on the returned copy.
  const tseStart = { logTime: "2026-03-02T09:14:00" } as Receipt["tseStart"];
  return { ...receipt, tseStart, status: params.has("pending") ? "pending" : receipt.status };
}

// For tests: a dialog covers everything that could be pressed.
Object.assign(window, { elevateToAdmin });

/**
 * A receipt on the real sales core, without the rest of the till: `lines`, all of them with `price` and `rebate` when
 * given, `customer`, `pending`, `paying`; `pin` reserves new customers to the administrator.
 */
export function ReceiptScene({ params }: { params: URLSearchParams }) {
  // Passed as a function so that it runs for the first render only; otherwise each render would
  // reset the till.
  const [receipt, setReceipt] = useState(() => fillTill(Number(params.get("lines") ?? 3), params));
  const [log, setLog] = useState<string[]>([]);
  const [dialog, setDialog] = useState("");
  const stacked = useStackedLayout();
  // Builds on the previous entries rather than on "log", so two notes made before the next render
  // are both kept.
  const note = (...words: unknown[]) =>
    setLog((entries) => [...entries, words.map((word) => JSON.stringify(word)).join(" ")]);
  // A null result leaves the shown receipt as it is. The start set by hand is put back each time,
  // whatever the operation returned.
  const show = (changed: Receipt | null) => changed && setReceipt({ ...changed, tseStart: receipt.tseStart });
  const catalog = (
    <View style={{ padding: 8, gap: 8 }}>
      <BottomButton
        testID="add"
        icon="plus"
        label="Laugenbrezel"
        onPress={() => show(addCustomLineToReceipt(receipt, { qty: 1, rebatePct: 0, ...GOODS[1]! }))}
      />
      <BottomButton testID="free" icon="plus" label="Freie Position" onPress={() => setDialog("free")} />
      <BottomButton testID="options" icon="plus" label="Café mit Extras" onPress={() => setDialog("options")} />
      <Text testID="log">{log.join("\n")}</Text>
    </View>
  );
  return (
    <View testID="open" style={{ flex: 1 }}>
      <MainView
        catalog={catalog}
        receiptSide={
          <ReceiptPanel
            receipt={receipt}
            intrinsicHeight={stacked}
            paymentInProgress={params.has("paying")}
            onUpdateLine={(id, patch, opening) => {
              note("update", patch);
              // The patch is already logged here, so a test sees what was tried although the
              // receipt stays unchanged and the panel is told false.
              if (params.has("refusing")) return false;
              show(updateReceiptLine(receipt, id, patch, { opening }));
              return true;
            }}
            onDeleteLine={(id, opening) => show(deleteReceiptLine(receipt, id, { opening }))}
            onReceiptUpdated={show}
            onSmoothTotal={() => show(roundUpSmoothTotalOnReceipt(receipt))}
            onCheckoutCash={(given) => note("cash", given)}
            onCheckoutInvoice={() => note("invoice")}
            onCashCheckoutChange={(state) => note("display", state)}
            onCancel={() => note("cancel")}
            onPark={() => note("park")}
            onCheckout={() => note("card")}
          />
        }
      />
      <CustomLineItemDialog
        visible={dialog === "free"}
        onDismiss={() => setDialog("")}
        onAdd={(line) => show(addCustomLineToReceipt(receipt, line))}
      />
      <ProductOptionsDialog
        visible={dialog === "options"}
        product={{ id: "1", name: "Café crème" }}
        options={[
          { name: "Hafermilch", sku: "EX-01", price: 0.5 },
          { name: "Espresso-Shot", price: 0.9, count: 2 },
          { name: "Hafermilch", sku: "EX-01", price: 0.5 },
        ]}
        onDismiss={() => setDialog("")}
        onConfirm={(options) => {
          // Only the names are logged, in the order confirmed; the receipt doesn't change.
          note(options.map(({ name }) => name));
          setDialog("");
        }}
      />
    </View>
  );
}
