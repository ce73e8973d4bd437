import { type RefObject, use, useRef } from "react";
import { ScrollView, StyleSheet, View, type ViewStyle } from "react-native";
import { LocaleContext } from "../i18n/providers";
import { PressArea } from "../pos/tiles/press-area";
import { useVisibleRows } from "../pos/tiles/use-visible-rows";
import type { Customer } from "../sales/types";
import { Text, useAppTheme } from "../shell/widgets/kit";

const ROW_HEIGHT = 48;

export interface CustomerListProps {
  customers: readonly Customer[];
  onChoose: (number: string) => void;
}

/** A shop may have thousands of customers: only the rows about the visible ones exist. */
export function CustomerList({ customers, onChoose }: CustomerListProps) {
  const list = useRef<View>(null);
  const { first, end } = useVisibleRows(list as unknown as RefObject<HTMLElement | null>, {
    rowCount: customers.length,
    rowHeight: ROW_HEIGHT,
    place: "customers",
  });
  return (
    <ScrollView style={styles.list} keyboardShouldPersistTaps="handled">
      <View ref={list} style={{ height: customers.length * ROW_HEIGHT }}>
        {customers.slice(first, end).map((customer, offset) => (
          <CustomerRow key={customer.id} customer={customer} index={first + offset} onChoose={onChoose} />
        ))}
      </View>
    </ScrollView>
  );
}

interface CustomerRowProps {
  customer: Customer;
  index: number;
  onChoose: (number: string) => void;
}

function CustomerRow({ customer, index, onChoose }: CustomerRowProps) {
  const { t } = use(LocaleContext);
  const { colors } = useAppTheme();
  const number = customer.number.trim();
  const name = [customer.firstname, customer.name].filter(Boolean).join(" ").trim();
  const text = [name, number].filter(Boolean).join(" · ") || t("customer.unknown", "Unknown");
  return (
    <PressArea
      accessibilityLabel={text}
      disabled={!number}
      onPress={() => onChoose(number)}
      style={({ pressed, hovered }) => [
        styles.row,
        { top: index * ROW_HEIGHT, borderTopColor: index > 0 ? colors.outlineVariant : "transparent" },
        (pressed || hovered) && { backgroundColor: colors.surfaceContainerHigh },
      ]}
    >
      <Text variant="bodyLarge" numberOfLines={1}>
        {text}
      </Text>
    </PressArea>
  );
}

const styles = StyleSheet.create({
  list: { flexGrow: 0, flexShrink: 1, minHeight: 2 * ROW_HEIGHT },
  row: {
    position: "absolute",
    left: 0,
    right: 0,
    height: ROW_HEIGHT,
    justifyContent: "center",
    paddingHorizontal: 8,
    borderTopWidth: StyleSheet.hairlineWidth,
  } as ViewStyle,
});
