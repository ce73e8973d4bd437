/*
 * Takes a cash payment: the cashier enters the amount given, sees the change and completes once
 * the amount covers the total. The amount lives in a state holder that the keypad writes to;
 * whether it is enough and what goes back are derived from it at each render. Each new result is
 * also reported for the customer's display, and closing reports that nothing is shown. The body
 * measures its layout first and then places the same three parts in a column or side by side.
 */
import { use, useEffect, useEffectEvent, useRef } from "react";
import { StyleSheet, View, type ViewStyle } from "react-native";
import { StateHolder } from "../base/state-holder";
import { LocaleContext } from "../i18n/providers";
import { cashChange, isCashEnough, roundToCents } from "../sales/money";
import { PressArea } from "../tiles/press-area";
import { tileSurface } from "../tiles/tile-button";
import type { PosDialogLayoutContext } from "../widgets/dialog-layout";
import { Text, useAppTheme } from "../widgets/kit";
import { PosDialog } from "../widgets/pos-dialog";
import { useStateHolder } from "../widgets/use-state-holder";
import { CashAmountDisplays } from "./cash-amount-displays";
import {
  CASH_DIALOG_MAX_WIDTH_LANDSCAPE,
  CASH_DIALOG_MAX_WIDTH_PORTRAIT,
  getCashCheckoutContentWidth,
  getCashCheckoutLayout,
  getKeypadWidth,
} from "./cash-checkout-layout";
import { PriceEditor, type PriceEditorHandle } from "./price-editor";

/** For the customer's display. */
export type CashCheckoutDisplayState =
  | { visible: false }
  | {
      visible: true;
      total: number;
      amountGiven: number;
      /** Null while the amount does not cover the total. */
      change: number | null;
    };

export interface CashCheckoutDialogProps {
  visible: boolean;
  total: number;
  onStateChange?: (state: CashCheckoutDisplayState) => void;
  /** Closes without paying. */
  onDismiss: () => void;
  /**
   * Gets the amount handed over, not the change. The dialog does not close itself afterwards; the
   * parent does so through `visible`.
   */
  onComplete: (amountGiven: number) => void;
}

/**
 * Unmounting on close discards the amount, so the next checkout starts from its own total.
 */
export function CashCheckoutDialog({ visible, ...props }: CashCheckoutDialogProps) {
  return visible ? <OpenCashCheckout {...props} /> : null;
}

function OpenCashCheckout({ total: exactTotal, onStateChange, ...props }: Omit<CashCheckoutDialogProps, "visible">) {
  const { t } = use(LocaleContext);
  // Everything below works with the rounded total, so the display, the comparison and the change
  // agree to the cent.
  const total = roundToCents(exactTotal);
  // Starts with the exact amount: a total of 12.5 starts at 12.5 given. A negative total starts at
  // 0.
  const [cash, { amountGiven }] = useStateHolder(() => new StateHolder({ amountGiven: Math.max(0, total) }));
  const editor = useRef<PriceEditorHandle>(null);
  const isEnough = isCashEnough(total, amountGiven);
  const change = isEnough ? cashChange(total, amountGiven) : null;

  // Calls the latest `onStateChange` without being a dependency, so a parent that passes a new
  // function at each render does not cause new reports.
  const report = useEffectEvent((state: CashCheckoutDisplayState) => onStateChange?.(state));
  useEffect(() => report({ visible: true, total, amountGiven, change }), [total, amountGiven, change]);
  // Kept apart from the effect above: its cleanup belongs to closing. In the same effect it would
  // report a hidden display before every new amount.
  useEffect(() => () => report({ visible: false }), []);

  // Reads the holder again and repeats the check at the press, so that completing does not depend
  // on what the last render saw.
  const complete = () => {
    const given = cash.getState().amountGiven;
    if (isCashEnough(total, given)) props.onComplete(given);
  };

  const renderBody = (context: PosDialogLayoutContext) => {
    const { portrait, small, fullscreen, bodyMaxHeight } = context;
    // The height limits the keys only in fullscreen; otherwise they follow the width alone.
    const layout = getCashCheckoutLayout(getCashCheckoutContentWidth(context), {
      portrait,
      small,
      bodyMaxHeight: fullscreen ? bodyMaxHeight : undefined,
    });
    // A null from the editor is kept as 0, so the amount is always a number. With keys 58 wide but
    // only 56 high, the keypad gets the width that belongs to keys of 56.
    const pad = (
      <PriceEditor
        ref={editor}
        value={amountGiven}
        onValueChange={(amount) => cash.setState({ amountGiven: amount ?? 0 })}
        label={t("cash.cashGiven", "Cash given")}
        keypadOnly
        large={!small}
        keyWidth={layout.keyWidth}
        keyHeight={layout.keyHeight}
        keypadWidth={layout.keypadWidth}
        keypadMinHeight={layout.keypadHeight}
        // Keys are as high as they are wide: in a low window, only a narrower keypad is a lower one.
        {...(layout.keyHeight < layout.keyWidth && {
          keypadWidth: getKeypadWidth(layout.keyHeight),
          keypadShadowPad: 0,
        })}
      />
    );
    // Pressing the given amount moves the focus to the editor's keyboard input, through the ref
    // that the pad sets.
    const amounts = (
      <CashAmountDisplays
        total={total}
        change={change}
        given={amountGiven}
        compact={small}
        onGivenPress={() => editor.current?.focusKeyboard()}
      />
    );
    const completeTile = (
      <CompleteTile disabled={!isEnough} small={small} height={layout.completeHeight} onPress={complete} />
    );
    if (portrait) {
      return (
        <View style={styles.column}>
          {amounts}
          {pad}
          {completeTile}
        </View>
      );
    }
    // The left column keeps its full share even if the keypad in it was made narrower, so the
    // columns and the gap still fill the content. The gap of 8 or 12 must equal the one that the
    // layout subtracts.
    return (
      <View style={[styles.row, { gap: small ? 8 : 12 }]}>
        <View style={{ width: layout.keypadWidth }}>{pad}</View>
        <View style={[styles.side, { width: layout.sideWidth }]}>
          {amounts}
          {completeTile}
        </View>
      </View>
    );
  };

  return (
    <PosDialog
      visible
      onDismiss={props.onDismiss}
      title={t("cash.title", "Checkout Cash")}
      titleIcon="cash"
      testID="dialog-cash-checkout"
      followsWindow
      maxWidth={({ portrait }) => (portrait ? CASH_DIALOG_MAX_WIDTH_PORTRAIT : CASH_DIALOG_MAX_WIDTH_LANDSCAPE)}
    >
      {renderBody}
    </PosDialog>
  );
}

interface CompleteTileProps {
  disabled: boolean;
  small: boolean;
  height: number;
  onPress: () => void;
}

/**
 * Disabled wins over pressed, and pressed over hovered, when the opacity is chosen.
 */
function CompleteTile({ disabled, small, height, onPress }: CompleteTileProps) {
  const { t } = use(LocaleContext);
  const { colors } = useAppTheme();
  const label = t("cash.complete", "Complete");
  const [backgroundColor, color] = disabled
    ? [colors.surfaceVariant, colors.onSurfaceVariant]
    : [colors.primaryContainer, colors.onPrimaryContainer];
  return (
    <PressArea
      testID="dialog-cash-checkout-complete"
      accessibilityLabel={label}
      disabled={disabled}
      onPress={onPress}
      style={({ pressed, hovered }): ViewStyle[] => [
        tileSurface,
        styles.complete,
        { height, backgroundColor, opacity: disabled ? 0.38 : pressed ? 0.8 : hovered ? 0.92 : 1 },
      ]}
    >
      <Text variant={small ? "titleMedium" : "titleLarge"} style={{ color }}>
        {label}
      </Text>
    </PressArea>
  );
}

const styles = StyleSheet.create({
  column: { gap: 10 },
  row: { flexDirection: "row", alignItems: "flex-start" },
  side: { gap: 8 },
  complete: { width: "100%", alignItems: "center", justifyContent: "center" },
});
