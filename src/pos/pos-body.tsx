import { useEffect, useState } from "react";
import { StyleSheet, View } from "react-native";
import type { ScreenNavigation } from "../shell/navigation";
import { NotSetUp } from "../shell/not-set-up";
import { CatalogGrid } from "./catalog-grid";
import { MainView } from "./main-view";

/** What the app bar may ask of the sales screen. */
export interface PosBodyApi {
  openReconciliationHistory: () => void;
  startCashDeposit: () => void;
  startCashWithdrawal: () => void;
}

export interface PosBodyProps {
  navigation: ScreenNavigation;
  /** Called with null when the body goes. */
  onBodyApi: (api: PosBodyApi | null) => void;
  /** A checkout run is in flight. */
  onPaymentActiveChange: (isActive: boolean) => void;
}

/** The catalog works; what is chosen there has no receipt to go to yet. */
export function PosBody({ navigation, onPaymentActiveChange }: PosBodyProps) {
  const [searchOpen, setSearchOpen] = useState(false);
  useEffect(() => onPaymentActiveChange(false), [onPaymentActiveChange]);
  return (
    <MainView
      receiptSide={
        <View style={styles.empty}>
          <NotSetUp />
        </View>
      }
      catalog={
        <CatalogGrid
          navigation={navigation}
          searchOpen={searchOpen}
          onToggleSearch={() => setSearchOpen((isOpen) => !isOpen)}
          onSearchClose={() => setSearchOpen(false)}
          onSearchApi={ignore}
          onAddLineTilePress={ignore}
          onCreateFromSearch={ignore}
          onItemPress={ignore}
        />
      }
    />
  );
}

const ignore = () => {};

const styles = StyleSheet.create({ empty: { flex: 1, alignItems: "center", justifyContent: "center" } });
