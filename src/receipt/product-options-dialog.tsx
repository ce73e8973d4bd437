/*
 * Lets the user tick any number of additions to a product and hands the ticked ones to the caller.
 * The outer component mounts the inner one only while the dialog is visible, so each opening
 * begins with nothing chosen. The inner one keeps the places of the chosen options in a state
 * holder; a press on a row flips its place, and confirming picks the options at those places.
 * Confirming and cancelling just call back, and the dialog stays until the caller turns it
 * invisible.
 */
import { use } from "react";
import { StyleSheet, View } from "react-native";
import { StateHolder } from "../base/state-holder";
import { useFormatMoney } from "../i18n/currency-context";
import { LocaleContext } from "../i18n/providers";
import { toNumber } from "../sales/money";
import type { SoldOption } from "../sales/product-expansion";
import type { CatalogItem } from "../sales/types";
import { BottomButton, BottomButtonBar } from "../tiles/footer-tiles";
import { PressArea } from "../tiles/press-area";
import { Icon, Text, useAppTheme } from "../widgets/kit";
import { PosDialog } from "../widgets/pos-dialog";
import { useStateHolder } from "../widgets/use-state-holder";

export interface ProductOptionsDialogProps {
  visible: boolean;
  /**
   * The id tells one product from the next, and the name leads the title. With null the title is
   * the prompt alone.
   */
  product: Pick<CatalogItem, "id" | "name"> | null;
  /**
   * Null and undefined count as an empty list: no rows are drawn, and confirming hands over an
   * empty array.
   */
  options: readonly SoldOption[] | null | undefined;
  /** The chosen options, in the order of the list. The caller closes the dialog. */
  onConfirm: (options: SoldOption[]) => void;
  onDismiss: () => void;
}

/** Additions to a product, chosen before it goes onto the receipt. */
export function ProductOptionsDialog({ visible, ...props }: ProductOptionsDialogProps) {
  // The key throws the selection away when another product comes while the dialog is open. Without
  // it, places chosen in one product's list would pick options from the next one's.
  return visible ? <OpenProductOptions key={props.product?.id} {...props} /> : null;
}

function OpenProductOptions(props: Omit<ProductOptionsDialogProps, "visible">) {
  const { product, options, onConfirm, onDismiss } = props;
  const { t } = use(LocaleContext);
  const { colors } = useAppTheme();
  // Places in the offered list, in the order of the presses.
  const [selection, { chosen }] = useStateHolder(() => new StateHolder<{ chosen: number[] }>({ chosen: [] }));
  const offered = options ?? [];
  // Two equal options are told apart by their places.
  const toggle = (index: number) => {
    // Read from the holder and not from the drawn value, so that a second press before the next
    // redraw builds on the first.
    const { chosen } = selection.getState();
    // Makes a new array and leaves the old one untouched. With [0] chosen, a press on 2 gives [0,
    // 2], and another on 0 leaves [2].
    selection.setState({ chosen: chosen.includes(index) ? chosen.filter((at) => at !== index) : [...chosen, index] });
  };
  // Goes through the offered options, not the chosen places, which is what keeps the list's order:
  // presses on 2 and then 0 still hand over option 0 first. With nothing chosen the callback gets
  // an empty array, which means the product without additions.
  const confirm = () => onConfirm(offered.filter((_, index) => selection.getState().chosen.includes(index)));

  const prompt = t("receipt.selectOptions", "Select options");
  const body = (
    <View style={styles.body}>
      <Text variant="bodyMedium" style={{ color: colors.onSurfaceVariant }}>
        {t("receipt.selectOptionsHint", "Choose optional additions for this item.")}
      </Text>
      <View>
        {offered.map((option, index) => (
          <OptionRow
            // biome-ignore lint/suspicious/noArrayIndexKey: the list stays as it is while the dialog is open
            key={index}
            option={option}
            index={index}
            isChosen={chosen.includes(index)}
            onPress={() => toggle(index)}
          />
        ))}
      </View>
      <BottomButtonBar>
        <BottomButton
          testID="dialog-product-options-confirm"
          icon="check"
          label={t("receipt.addToReceipt", "Add")}
          tone="primary"
          onPress={confirm}
        />
        <BottomButton
          testID="dialog-product-options-cancel"
          icon="close"
          label={t("common.cancel", "Cancel")}
          onPress={onDismiss}
        />
      </BottomButtonBar>
    </View>
  );
  return (
    <PosDialog
      visible
      onDismiss={onDismiss}
      showClose={false}
      title={product?.name ? `${product.name} — ${prompt}` : prompt}
      titleIcon="playlist-check"
      testID="dialog-product-options"
      maxWidth={({ portrait }) => (portrait ? 420 : 560)}
    >
      {body}
    </PosDialog>
  );
}

interface OptionRowProps {
  option: SoldOption;
  /**
   * Place in the list. It goes into the test id, and each row but the first draws a dividing line
   * above itself.
   */
  index: number;
  isChosen: boolean;
  onPress: () => void;
}

function OptionRow({ option, index, isChosen, onPress }: OptionRowProps) {
  const { colors } = useAppTheme();
  const price = useFormatMoney()(toNumber(option.price));
  const count = toNumber(option.count);
  // The count stands before the price and isn't multiplied into it: a count of 3 puts "3 × " in
  // front. A count of 1 or less shows the price alone.
  const priceText = count > 1 ? `${count} × ${price}` : price;
  return (
    <PressArea
      testID={`product-option-row-${index}`}
      accessibilityRole="checkbox"
      accessibilityLabel={`${option.name ?? ""}, ${priceText}`}
      accessibilityState={{ checked: isChosen }}
      onPress={onPress}
      style={({ pressed, hovered }) => [
        styles.option,
        index > 0 && { borderTopWidth: StyleSheet.hairlineWidth, borderTopColor: colors.outlineVariant },
        (pressed || hovered) && { backgroundColor: colors.surfaceContainerHigh },
      ]}
    >
      <Icon
        name={isChosen ? "checkbox-marked" : "checkbox-blank-outline"}
        size={24}
        color={isChosen ? colors.primary : colors.onSurfaceVariant}
      />
      <View style={styles.optionTexts}>
        <Text variant="bodyLarge">{option.name ?? ""}</Text>
        {option.sku && (
          <Text variant="bodySmall" style={{ color: colors.onSurfaceVariant }}>
            {option.sku}
          </Text>
        )}
      </View>
      <Text variant="titleSmall" style={{ color: colors.primary }}>
        {priceText}
      </Text>
    </PressArea>
  );
}

/**
 * The texts take the width that icon and price leave over. Their minWidth of 0 lets a long name
 * wrap instead of pushing the price out of the row.
 */
const styles = StyleSheet.create({
  body: { gap: 12 },
  option: { flexDirection: "row", alignItems: "center", gap: 12, minHeight: 56, paddingHorizontal: 8 },
  optionTexts: { flex: 1, minWidth: 0, paddingVertical: 6 },
});
