/*
 * Shows customers as a scrolling list and reports the number of the one that is pressed. Rows have
 * a fixed height and are drawn through `VirtualRows`; filtering is left to the parent, which
 * passes in the customers to show.
 */
import { use } from "react";
import { ScrollView, StyleSheet } from "react-native";
import { LocaleContext } from "../i18n/providers";
import type { Customer } from "../sales/types";
import { PressArea } from "../tiles/press-area";
import { VirtualRows } from "../tiles/virtual-rows";
import { Text, useAppTheme } from "../widgets/kit";

/**
 * Given to `VirtualRows` and used for the list's least height, so both follow a change here.
 */
const ROW_HEIGHT = 48;

export interface CustomerListProps {
  customers: readonly Customer[];
  onChoose: (number: string) => void;
}

export function CustomerList({ customers, onChoose }: CustomerListProps) {
  return (
    <ScrollView style={styles.list} keyboardShouldPersistTaps="handled">
      <VirtualRows
        items={customers}
        rowHeight={ROW_HEIGHT}
        place="customers"
        renderRow={(customer) => <CustomerRow customer={customer} onChoose={onChoose} />}
      />
    </ScrollView>
  );
}

interface CustomerRowProps {
  customer: Customer;
  onChoose: (number: string) => void;
}

function CustomerRow({ customer, onChoose }: CustomerRowProps) {
  const { t } = use(LocaleContext);
  const { colors } = useAppTheme();
  // A customer without a number is still listed but cannot be pressed, so `onChoose` never gets an
  // empty number.
  const number = customer.number.trim();
  const name = [customer.firstname, customer.name].filter(Boolean).join(" ").trim();
  // Empty parts take their separator with them: "Ida Berg · 17", or just "17" without a name.
  const text = [name, number].filter(Boolean).join(" · ") || t("customer.unknown", "Unknown");
  return (
    <PressArea
      accessibilityLabel={text}
      disabled={!number}
      onPress={() => onChoose(number)}
      style={({ pressed, hovered }) => [
        styles.row,
        (pressed || hovered) && { backgroundColor: colors.surfaceContainerHigh },
      ]}
    >
      <Text variant="bodyLarge" numberOfLines={1}>
        {text}
      </Text>
    </PressArea>
  );
}

/**
 * The list gives way when the space is short, but keeps two rows, 96 high.
 */
const styles = StyleSheet.create({
  list: { flexGrow: 0, flexShrink: 1, minHeight: 2 * ROW_HEIGHT },
  row: { flex: 1, justifyContent: "center", paddingHorizontal: 8 },
});
