/*
 * Draws a receipt as a pressable row of two lines: numbers and total first, then time and status
 * marks. ListRow is the frame that handles the press, the highlight and the tie between the row's
 * name and its texts; ReceiptListItem fills it. The TSE mark is worked out in a hook that the
 * heading of the receipt's detail uses too, so both places show the same words.
 */
import { type ReactNode, use, useId } from "react";
import { StyleSheet, View } from "react-native";
import { formatMoney } from "../i18n";
import { LocaleContext } from "../i18n/providers";
import type { Receipt, ReceiptListRow } from "../sales/types";
import { PressArea } from "../tiles/press-area";
import { isPaidMissingTseFinish, isReceiptTseNotOpenError } from "../tse/receipt-signing";
import { Text, useAppTheme } from "../widgets/kit";
import { receiptStatusLabel, receiptWhen, statusColor } from "./receipt-texts";

/**
 * ReceiptList passes this to PagedRows as the row height. The row's own style sets no height, so
 * both lines have to fit into this one.
 */
export const LIST_ROW_HEIGHT = 64;

export interface ListRowProps {
  accessibilityLabel: string;
  testID?: string;
  onPress: () => void;
  children: ReactNode;
  /** At the right end. */
  end?: ReactNode;
}

/** Two lines, and what stands at their end. Screen readers read them after the name, which is hidden there. */
export function ListRow({ children, end, ...press }: ListRowProps) {
  const { colors } = useAppTheme();
  // Each mounted row needs an id of its own, or describedBy could point to the texts of another
  // row.
  const textsId = useId();
  return (
    <PressArea
      {...press}
      describedBy={textsId}
      style={({ pressed, hovered }) => [
        styles.row,
        (pressed || hovered) && { backgroundColor: colors.surfaceContainerHigh },
      ]}
    >
      <View id={textsId} style={styles.texts}>
        {children}
      </View>
      {end}
    </PressArea>
  );
}

/** A receipt's id, customer and order in one line. */
export function ReceiptNumbers({
  receipt,
}: {
  /**
   * Three fields are enough, so a list row serves as well as a full receipt.
   */
  receipt: Pick<Receipt, "id" | "customerNumber" | "externalOrderNumber">;
}) {
  const { t } = use(LocaleContext);
  const { colors } = useAppTheme();
  // Trimmed, so that a number made of blanks counts as missing and leaves no separator without a
  // value behind it.
  const customer = receipt.customerNumber?.trim();
  const order = receipt.externalOrderNumber?.trim();
  return (
    <Text variant="bodyLarge" numberOfLines={1}>
      <Text aria-hidden>{receipt.id}</Text>
      {customer && (
        <Text variant="labelMedium" style={{ color: colors.primary }}>
          {` · ${t("receipt.customerNo", "Customer no. {{number}}", { number: customer })}`}
        </Text>
      )}
      {order && (
        <Text variant="labelMedium" style={{ color: colors.tertiary }}>
          {` · ${t("receipt.orderNo", "Order {{number}}", { number: order })}`}
        </Text>
      )}
    </Text>
  );
}

/** What keeps a completed receipt from being signed; empty: it is signed, or not complete yet. */
export function useTseMark(receipt: Pick<Receipt, "status" | "tseError"> & { tseFinish: unknown }): string {
  const { t } = use(LocaleContext);
  // The cast hides that a list row has fewer fields than a Receipt: the check has to get by with
  // the ones picked in the signature.
  if (!isPaidMissingTseFinish(receipt as Receipt)) return "";
  return isReceiptTseNotOpenError(receipt)
    ? t("receipt.tseNotOpenError", "Not Open Error")
    : t("receipt.tseError", "TSE Error");
}

export interface ReceiptListItemProps {
  receipt: ReceiptListRow;
  onPress: (receipt: ReceiptListRow) => void;
}

export function ReceiptListItem({ receipt, onPress }: ReceiptListItemProps) {
  const { t } = use(LocaleContext);
  const theme = useAppTheme();
  const { colors } = theme;
  const tseMark = useTseMark(receipt);
  // A count that is missing or not numeric becomes 0 and reads "0 lines". A count of 1 takes the
  // singular, even if it arrives as the text "1".
  const count = Number(receipt.lineCount) || 0;
  const lines = count === 1 ? t("receipt.lineCountSingular", "line") : t("receipt.lineCountPlural", "lines");
  // Falsy texts are skipped when drawn; the line count is a non-empty text for each receipt.
  // Boolean() turns a hasReturns of 0 into false, because a bare 0 would pass through the && and
  // be rendered as a child.
  const marks: [text: string | false | null, color: string][] = [
    [receiptStatusLabel(receipt, t), statusColor(receipt.status, theme)],
    [tseMark, colors.error],
    [receipt.returnOf && t("receipt.returnOfShort", "Return"), colors.tertiary],
    [Boolean(receipt.hasReturns) && t("receipt.hasReturns", "Returned"), colors.tertiary],
    [`${count} ${lines}`, colors.onSurfaceVariant],
  ];
  // Only a total below zero takes the error colour; a total of 0 keeps the normal one. The press
  // hands over the row as it was listed, and the panel reads the stored receipt again before
  // opening it.
  return (
    <ListRow testID={`receipt-row-${receipt.id}`} accessibilityLabel={receipt.id} onPress={() => onPress(receipt)}>
      <View style={styles.firstLine}>
        <View style={styles.texts}>
          <ReceiptNumbers receipt={receipt} />
        </View>
        <Text variant="titleSmall" style={{ color: receipt.total < 0 ? colors.error : colors.onSurface }}>
          {formatMoney(receipt.total, { currency: receipt.currency })}
        </Text>
      </View>
      <View style={styles.marks}>
        <Text variant="bodySmall" numberOfLines={1} style={[styles.time, { color: colors.onSurfaceVariant }]}>
          {receiptWhen(receipt)}
        </Text>
        {marks.map(
          ([text, color]) =>
            text && (
              <Text key={text} variant="bodySmall" numberOfLines={1} style={[styles.mark, { color }]}>
                {`· ${text}`}
              </Text>
            ),
        )}
      </View>
    </ListRow>
  );
}

/**
 * In a narrow row the time gives way first, down to a width of 40. The marks keep their width, and
 * what no longer fits is cut off at the end, where the line count stands.
 */
const styles = StyleSheet.create({
  row: { flex: 1, flexDirection: "row", alignItems: "center", gap: 12, paddingHorizontal: 8 },
  texts: { flex: 1, minWidth: 0, gap: 2 },
  firstLine: { flexDirection: "row", alignItems: "baseline", gap: 8 },
  marks: { flexDirection: "row", gap: 4, overflow: "hidden" },
  time: { flexShrink: 1, minWidth: 40 },
  mark: { flexShrink: 0 },
});
