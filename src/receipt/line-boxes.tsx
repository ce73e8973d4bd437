/*
 * Draws two read-only boxes for the line form: one with an article's codes and stock, one with how
 * the line's amount comes about. Neither keeps state; texts and colours are worked out from the
 * props, the locale and the theme on each render. Both put their parts into the same rounded
 * frame. The amounts come from the helpers in sales/money, so a change of the arithmetic belongs
 * there, and only the sign of the rebate is turned here.
 */
import { type ReactNode, use } from "react";
import { StyleSheet, type TextStyle, View } from "react-native";
import { formatNumber } from "../i18n";
import { useFormatMoney } from "../i18n/currency-context";
import { LocaleContext } from "../i18n/providers";
import { receiptLineGrossTotal, receiptLineRebateSaved, receiptLineTotal, toNumber } from "../sales/money";
import type { ProductStockInfo, ReceiptLine } from "../sales/types";
import { Text, useAppTheme } from "../widgets/kit";

function Box({ children, style }: { children: ReactNode; style: object }) {
  const { colors } = useAppTheme();
  return <View style={[styles.box, { backgroundColor: colors.surfaceContainerHigh }, style]}>{children}</View>;
}

export type ArticleInfo = Pick<ProductStockInfo, "sku" | "barcode" | "useStock" | "stock">;

export function ArticleInfoBox({ sku, barcode, useStock, stock }: ArticleInfo) {
  const { t } = use(LocaleContext);
  const { colors } = useAppTheme();
  const count = toNumber(stock);
  // No decimals are forced and up to four are kept, so 3 stays 3 and 2.5 keeps its half. Without
  // `useStock` a dash is shown, so that a 0 isn't read as sold out.
  const stockText = useStock ? formatNumber(count, { minimumFractionDigits: 0, maximumFractionDigits: 4 }) : "—";
  // `useStock` is asked first, so the muted colour wins whatever the count. After that 0 and
  // negative counts share the error colour, while 0.5 already gets the primary one.
  const stockColor = !useStock ? colors.onSurfaceVariant : count > 0 ? colors.primary : colors.error;
  return (
    <Box style={styles.article}>
      <ArticleItem label={t("receipt.articleSku", "SKU")} value={sku.trim() || "—"} style={styles.code} />
      <ArticleItem label={t("receipt.articleBarcode", "Barcode")} value={barcode.trim() || "—"} style={styles.code} />
      <ArticleItem
        label={t("receipt.articleStock", "Stock")}
        value={stockText}
        style={[useStock && styles.stock, { color: stockColor }]}
      />
    </Box>
  );
}

/**
 * `style` is unknown because callers pass a single style or an array that may hold false. React
 * Native flattens such an array and skips the false, so the cast below only satisfies the
 * compiler.
 */
function ArticleItem({ label, value, style }: { label: string; value: string; style: unknown }) {
  const { colors } = useAppTheme();
  return (
    <View style={styles.articleItem}>
      <Text variant="labelSmall" style={{ color: colors.onSurfaceVariant }}>
        {label}
      </Text>
      <Text variant="bodyMedium" selectable style={style as TextStyle}>
        {value}
      </Text>
    </View>
  );
}

export function LineCalculation(props: Pick<ReceiptLine, "price" | "qty" | "rebatePct" | "settlement">) {
  const { t } = use(LocaleContext);
  const { colors } = useAppTheme();
  // The money helpers take a whole line, but only the four picked fields are promised here. If a
  // helper begins to read another field, add it to the props type, since the cast keeps the
  // compiler from noticing.
  const line = props as ReceiptLine;
  const pct = props.rebatePct;
  const gross = receiptLineGrossTotal(line);
  const total = receiptLineTotal(line);
  const rebateColor = pct > 0 ? colors.primary : colors.onSurfaceVariant;
  const rebateText =
    pct > 0 ? t("receipt.rebateCalcRebate", "Rebate −{{pct}}%", { pct }) : t("receipt.rebate", "Rebate");
  // The saved amount is negated so that the rows read as a sum: a saving of 2 is handed on as −2.
  return (
    <Box style={styles.calculation}>
      <CalculationRow
        text={t("receipt.rebateCalcGross", "Gross")}
        amount={gross}
        color={gross < 0 ? colors.error : colors.onSurface}
      />
      <CalculationRow text={rebateText} amount={-receiptLineRebateSaved(line)} color={rebateColor} />
      <CalculationRow
        text={t("receipt.rebateCalcNet", "Line total")}
        amount={total}
        color={total < 0 ? colors.error : colors.onSurface}
        large
      />
    </Box>
  );
}

function CalculationRow(props: { text: string; amount: number; color: string; large?: boolean }) {
  const { text, amount, color, large = false } = props;
  const formatMoney = useFormatMoney();
  const variant = large ? "titleMedium" : "bodyMedium";
  // In the large row only the amount takes the colour, so a negative total doesn't colour its
  // label.
  return (
    <View style={styles.calculationRow}>
      <Text variant={variant} style={{ color: large ? undefined : color }}>
        {text}
      </Text>
      <Text variant={variant} style={{ color }}>
        {formatMoney(amount)}
      </Text>
    </View>
  );
}

/**
 * `overflowWrap` lets a long code break anywhere instead of widening its item; items wrap to a new
 * row once they can't keep 80 each.
 */
const styles = StyleSheet.create({
  box: { borderRadius: 12, paddingHorizontal: 14, paddingVertical: 2 },
  article: { flexDirection: "row", flexWrap: "wrap", columnGap: 12, rowGap: 6 },
  articleItem: { flexGrow: 1, flexShrink: 1, flexBasis: "auto", minWidth: 80 },
  code: { fontFamily: "monospace", overflowWrap: "anywhere" } as TextStyle,
  stock: { fontWeight: "600" },
  calculation: { gap: 2 },
  calculationRow: { flexDirection: "row", flexWrap: "wrap", justifyContent: "space-between", columnGap: 12 },
});
