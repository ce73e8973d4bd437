/*
 * Puts receipt tiles, a price editor and a single catalog button into the sales screen's frame.
 * Handlers append a word or set the fog or the price, and the log text is drawn from words and
 * price, so a test can read there what its input caused.
 */
import { useState } from "react";
import { Text, View } from "react-native";
import { MainView } from "../../src/pos/main-view";
import { PriceEditor } from "../../src/receipt/price-editor";
import { ArmedHoldTile } from "../../src/tiles/armed-hold-tile";
import { BottomButton, BottomButtonBar } from "../../src/tiles/footer-tiles";
import { useAppTheme } from "../../src/widgets/kit";

/** The sales screen's frame with its tiles. Each press adds a word to the log. */
export function TilesScene() {
  const { colors } = useAppTheme();
  const [log, setLog] = useState<string[]>([]);
  // "Parken" raises the fog and a press on the fog clears it; neither writes a word.
  const [fog, setFog] = useState(false);
  // The price stands last in the log text: "12.5" at first, "cash 12.5" after a press on "Bar". A
  // null price joins as nothing.
  const [price, setPrice] = useState<number | null>(12.5);
  // The updater form keeps both words when two presses arrive before the next render.
  const add = (word: string) => setLog((words) => [...words, word]);
  // The disabled button still has a handler, so a press that got through would show up as
  // "disabled" in the log.
  const receiptSide = (
    <View style={{ padding: 8, gap: 8 }}>
      <Text testID="log" style={{ color: colors.onSurface }}>
        {[...log, price].join(" ")}
      </Text>
      <PriceEditor value={price} onValueChange={setPrice} />
      <BottomButtonBar>
        <ArmedHoldTile
          testID="hold"
          icon="close"
          idleLabel="Abbrechen"
          armedLabel="Jetzt tippen"
          onConfirm={() => add("confirmed")}
        />
        <BottomButton testID="park" label="Parken" icon="pause" tone="danger" onPress={() => setFog(true)} />
        <BottomButton label="Karte" icon="credit-card-outline" disabled onPress={() => add("disabled")} />
        <BottomButton testID="cash" label="Bar" icon="cash" tone="primary" onPress={() => add("cash")} />
      </BottomButtonBar>
    </View>
  );
  return (
    <View testID="open" style={{ flex: 1, backgroundColor: colors.background }}>
      <MainView
        receiptSide={receiptSide}
        catalog={<BottomButton label="Kaffee" icon="plus" onPress={() => add("catalog")} testID="catalog" />}
        fog={fog}
        onFogPress={() => setFog(false)}
      />
    </View>
  );
}
