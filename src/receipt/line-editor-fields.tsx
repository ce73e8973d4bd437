/*
 * Lays out the form of a receipt line and turns each input into a patch with a single key, so the
 * owner can tell which field was edited. Quantity and rebate steps are worked out from the present
 * props and limited before they are sent. Apart from layout, it guards the name: a ScanWatch
 * follows the keys, and when it recognises a scanner the earlier name is sent to the owner as if
 * it had been typed. The owner must pass changes back, or the fields stay as they were.
 */
import { type ReactNode, use, useEffect, useRef, useState } from "react";
import { StyleSheet, type TextInput, View } from "react-native";
import { currencySymbol } from "../i18n";
import { CurrencyContext } from "../i18n/currency-context";
import { LocaleContext } from "../i18n/providers";
import { clampRebatePct, stepLineQty } from "../sales/money";
import { AppTextInput } from "../widgets/app-text-input";
import { playErrorSound } from "../widgets/error-sound";
import { useAppTheme } from "../widgets/kit";
import { ScanWatch } from "../widgets/scanner-pace";
import { type ArticleInfo, ArticleInfoBox, LineCalculation } from "./line-boxes";
import { ReceiptLineStepperControl, ReceiptLineTaxRateControl } from "./line-controls";
import type { ReceiptLineDraft, ReceiptLinePatch } from "./line-draft";
import { PriceEditor } from "./price-editor";

/**
 * Has to outlast the price entry's own autofocus; with too short a wait the hidden keypad input
 * would take the focus back from the name.
 */
const FOCUS_DELAY_MS = 50;

export interface ReceiptLineEditorFieldsProps extends ReceiptLineDraft {
  onChange: (patch: ReceiptLinePatch) => void;
  /** One column instead of two. */
  stacked?: boolean;
  compact?: boolean;
  showTaxRate?: boolean;
  /** The tax rate can be seen but not changed. */
  fixedTaxRate?: boolean;
  /**
   * Without it the quantity stops at 1, where the minus tile is disabled.
   */
  allowNegativeQty?: boolean;
  /** A new one puts `price` back in the place of what is being typed. */
  priceSession?: number;
  autoFocusName?: boolean;
  /** Shown while there is a name. */
  nameSupportingText?: string;
  articleInfo?: ArticleInfo;
  /** Part of the line's total. */
  settlement?: number;
  belowTotal?: ReactNode;
}

/** The form for one line. It keeps no values: each change goes to the owner, who passes them back. */
export function ReceiptLineEditorFields({ onChange, ...props }: ReceiptLineEditorFieldsProps) {
  const { name, price, qty, taxRate, stacked, compact, allowNegativeQty = false, autoFocusName = false } = props;
  const { t } = use(LocaleContext);
  const { colors } = useAppTheme();
  const currency = use(CurrencyContext);
  const nameInput = useRef<TextInput>(null);
  // The label, the disabled tiles and the calculation share this clamped number, so they agree
  // even when the owner passes one out of range.
  const rebatePct = clampRebatePct(props.rebatePct);
  // Mere spaces count as no name: the field shows an error and asks for one, but the spaces
  // themselves are kept.
  const hasName = name.trim() !== "";
  const gap = compact ? 12 : 16;
  const column = [{ gap }, !stacked && styles.column];

  // The price entry takes the focus when it appears; the name comes after it, ready to be typed over.
  useEffect(() => {
    if (!autoFocusName) return;
    // Selecting the whole text lets the first key replace a suggested name. The cast is there
    // because `select` belongs to the DOM input, not to the React Native type.
    const timer = setTimeout(() => {
      nameInput.current?.focus();
      (nameInput.current as unknown as HTMLInputElement | null)?.select();
    }, FOCUS_DELAY_MS);
    // A form that closes within the delay must not have its focus moved afterwards.
    return () => clearTimeout(timer);
  }, [autoFocusName]);

  // Kept in state so that one watch sees all keys of this form; a new one on each render would
  // forget the keys before.
  const [scanWatch] = useState(() => new ScanWatch(name));
  const takeScanBack = (key: string, nowMs: number) => {
    // A key press is reported before the text changes, so `name` is still the text without this
    // key.
    const scan = scanWatch.press(key, nowMs, name);
    if (!scan) return;
    onChange({ name: scan.before });
    void playErrorSound();
  };

  // Without negative quantities 1 stays 1, as Math.max(1, 0) is 1, and 1.5 goes down to 1 instead
  // of 0.5. With them `stepLineQty` alone decides what follows.
  const stepQty = (step: number) =>
    onChange({ qty: allowNegativeQty ? stepLineQty(qty, step) : Math.max(1, qty + step) });
  // The clamp comes after the step, so what is sent keeps to the range even if the prop didn't.
  const stepRebate = (step: number) => onChange({ rebatePct: clampRebatePct(props.rebatePct + step) });

  // The price editor does keep what is being typed. It starts again for a new `priceSession` or
  // for a price other than its own, so passing back the price it just sent doesn't disturb the
  // typing.
  return (
    <View style={[{ gap }, !stacked && styles.columns]}>
      <View style={column}>
        <AppTextInput
          ref={nameInput}
          label={t("receipt.nameOnReceipt", "Name on receipt")}
          value={name}
          onChangeText={(text) => onChange({ name: text })}
          onKeyPress={({ nativeEvent, timeStamp }) => takeScanBack(nativeEvent.key, timeStamp)}
          autoCorrect={false}
          autoFocus={autoFocusName}
          error={!hasName}
          supportingText={hasName ? props.nameSupportingText : t("receipt.enterName", "Enter a name.")}
          testID="receipt-line-name"
        />
        {props.articleInfo && <ArticleInfoBox {...props.articleInfo} />}
        <PriceEditor
          label={t("receipt.price", "Price ({{currency}})", { currency: currencySymbol({ currency }) })}
          value={price}
          session={props.priceSession}
          onValueChange={(value) => onChange({ price: value })}
          keypadShadowPad={0}
        />
      </View>
      <View style={column}>
        {props.showTaxRate && (
          <ReceiptLineTaxRateControl
            value={taxRate}
            fixed={props.fixedTaxRate}
            onChange={(rate) => onChange({ taxRate: rate })}
          />
        )}
        <ReceiptLineStepperControl
          label={t("receipt.quantity", "Quantity")}
          value={qty}
          valueColor={qty < 0 ? colors.error : undefined}
          onDecrease={() => stepQty(-1)}
          onIncrease={() => stepQty(1)}
          decreaseDisabled={!allowNegativeQty && qty <= 1}
        />
        <ReceiptLineStepperControl
          label={t("receipt.rebate", "Rebate")}
          value={rebatePct}
          valueLabel={`${rebatePct}%`}
          onDecrease={() => stepRebate(-1)}
          onIncrease={() => stepRebate(1)}
          decreaseDisabled={rebatePct <= 0}
          increaseDisabled={rebatePct >= 100}
        />
        <LineCalculation price={price} qty={qty} rebatePct={rebatePct} settlement={props.settlement} />
        {props.belowTotal}
      </View>
    </View>
  );
}

/**
 * Equal flex shares the width evenly, and without a minimum of 0 wide content could push its
 * column beyond its half.
 */
const styles = StyleSheet.create({
  columns: { flexDirection: "row", alignItems: "flex-start" },
  column: { flex: 1, minWidth: 0 },
});
