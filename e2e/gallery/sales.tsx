/*
 * Seeds a reset till with four products and a backdated cash receipt, then shows the sales body on
 * top of that data. The seeding runs during the component's first render, so the data is there
 * before PosBody renders. Names of opened status dialogs collect in a text node that a test can
 * read, and two functions on window let a test trigger a closing or a TSE settings change from the
 * page.
 */
import { useEffect, useState } from "react";
import { Text, View } from "react-native";
import { PosBody } from "../../src/pos/pos-body";
import { upsertProducts } from "../../src/sales/catalog/catalog-store";
import { createReconciliation } from "../../src/sales/reconciliation";
import { openReceiptWith, payCash, resetTill, writeColumns } from "../../src/sales/testing";
import { ROOT_PRODUCT_CATEGORY_ID } from "../../src/storage/schema-layout";
import { saveTseSettings } from "../../src/storage/settings/tse";
import { navigationRef, type ScreenNavigation } from "../../src/widgets/navigation";
import { onStatusDialogOpen } from "../../src/widgets/status-dialogs";

/**
 * Focus is fixed to true, and addListener returns an unsubscribe function that does nothing, so no
 * navigation event reaches the body.
 */
const navigation: ScreenNavigation = { ...navigationRef, isFocused: () => true, addListener: () => () => {} };
const noop = () => {};

/**
 * The receipt is paid first and then found by its id to be backdated; two days are 172,800,000 ms
 * before now.
 */
function sellDaysAgo(days: number): void {
  const createdAt = new Date(Date.now() - days * 24 * 60 * 60 * 1000).toISOString();
  writeColumns(payCash(openReceiptWith({})).id, { created_at: createdAt });
}

// For tests: both belong to other screens.
Object.assign(window, {
  closeDay: createReconciliation,
  disconnectTse: () => saveTseSettings({ authToken: "" }),
});

/**
 * The index keeps ids and barcodes distinct: "Brezel" gets id 2 and a barcode ending in 1.
 */
const GOODS = ["Apfelsaft", "Brezel", "Käsekuchen", "Roggenbrot"].map((name, index) => ({
  _id: index + 1,
  name,
  price: 2.5,
  tax: 7,
  barcode: `400638133393${index}`,
  categories_id: ROOT_PRODUCT_CATEGORY_ID,
}));

/** The whole sales screen without its app bar; a receipt of the day before yesterday waits for its closing. */
export function SalesScene() {
  // A state initializer runs before the children render, whereas an effect would come after them.
  // The reset has to stay ahead of the two writes.
  useState(() => {
    resetTill();
    upsertProducts(GOODS);
    sellDaysAgo(2);
  });
  const [dialogs, setDialogs] = useState<string[]>([]);
  // The returned unsubscribe function serves as the effect's cleanup. Appending through the
  // updater lets this one subscription build on the latest list.
  useEffect(() => onStatusDialogOpen((name) => setDialogs((names) => [...names, name])), []);
  return (
    <View testID="open" style={{ flex: 1 }}>
      <Text testID="log">{dialogs.join(" ")}</Text>
      <PosBody navigation={navigation} onBodyApi={noop} onPaymentActiveChange={noop} />
    </View>
  );
}
