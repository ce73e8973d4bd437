import { type Ref, use, useImperativeHandle, useRef, useState } from "react";
import { StyleSheet, TextInput, type TextInput as TextInputElement, View, type ViewStyle } from "react-native";
import { decimalSeparator, fillMoneyTemplate, t } from "../i18n";
import { CurrencyContext } from "../i18n/currency-context";
import { PressArea } from "../tiles/press-area";
import { AppTextInput } from "../widgets/app-text-input";
import { playErrorSound } from "../widgets/error-sound";
import { ScanWatch } from "../widgets/scanner-pace";
import { type KeypadSizing, PosKeypad } from "./pos-keypad";
import {
  EMPTY_ENTRY,
  enterCharacters,
  getEntryValue,
  type PriceEntry,
  removeLastCharacter,
  startPriceEntry,
} from "./price-entry";

export interface PriceEditorHandle {
  focusKeyboard: () => void;
}

export interface PriceEditorProps extends KeypadSizing {
  ref?: Ref<PriceEditorHandle>;
  value: number | null;
  /** Null only where `value` was: a scanned code is taken back. */
  onValueChange: (value: number | null) => void;
  /** A new one starts the entry again from `value`. */
  session?: unknown;
  label?: string;
  large?: boolean;
  /** The owner shows the amount. */
  keypadOnly?: boolean;
  keypadShadowPad?: number;
}

/** An amount over its keypad. What is typed on a real keyboard arrives too, without opening the one on the screen. */
export function PriceEditor({ ref, value: givenValue, onValueChange, session, ...props }: PriceEditorProps) {
  const { label = t("priceEditor.price", "Price"), large = false, keypadOnly, keypadShadowPad, ...sizing } = props;
  const value = Number(givenValue ?? 0);
  const [entry, setEntry] = useState(() => startPriceEntry(value));
  const [seen, setSeen] = useState({ value, session });
  const keyboard = useRef<TextInputElement>(null);
  const focusKeyboard = () => keyboard.current?.focus();
  useImperativeHandle(ref, () => ({ focusKeyboard: () => keyboard.current?.focus() }), []);

  if (!Object.is(seen.value, value) || seen.session !== session) {
    setSeen({ value, session });
    const isFromOutside = !Object.is(seen.value, value) && getEntryValue(entry) !== value;
    const isNewSession = session != null && seen.session !== session;
    if (isFromOutside || isNewSession) setEntry(startPriceEntry(value));
  }

  const commit = (next: PriceEntry) => {
    setEntry(next);
    onValueChange(getEntryValue(next));
    focusKeyboard();
  };
  const [scanWatch] = useState(() => new ScanWatch({ entry, value: givenValue }));
  const takeScanBack = (key: string, nowMs: number) => {
    const scan = scanWatch.press(key, nowMs, { entry, value: givenValue });
    if (!scan) return;
    setEntry(scan.before.entry);
    onValueChange(scan.before.value);
    void playErrorSound();
  };
  const type = (characters: string) => {
    const next = enterCharacters(entry, characters);
    // A stray letter must not give a line without a price the price 0.
    if (next !== entry) commit(next);
  };
  const backspace = () => commit(removeLastCharacter(entry));

  const displayText = fillMoneyTemplate(entry.text, { currency: use(CurrencyContext) });
  const content = (
    <>
      <TextInput
        ref={keyboard}
        testID="price-editor-keyboard"
        value=""
        onChangeText={type}
        onKeyPress={({ nativeEvent, timeStamp }) => {
          takeScanBack(nativeEvent.key, timeStamp);
          if (nativeEvent.key === "Backspace" || nativeEvent.key === "Delete") backspace();
        }}
        onBlur={(event) => {
          // A press beside the keys gives the focus to the dialog around them, where digits would be lost.
          const next = (event as unknown as FocusEvent).relatedTarget as Element | null;
          if (keypadOnly && next?.contains(event.currentTarget as unknown as Element)) focusKeyboard();
        }}
        autoFocus
        // The types lack it. Without it, Enter takes the focus away.
        {...{ submitBehavior: "submit" }}
        inputMode="none"
        caretHidden
        autoComplete="off"
        aria-label={`${label}, ${displayText}`}
        style={styles.keyboard}
      />
      <PosKeypad
        {...sizing}
        large={large}
        shadowPad={keypadShadowPad}
        onDigit={type}
        onBackspace={backspace}
        onClear={() => commit(EMPTY_ENTRY)}
        onDecimal={() => type(decimalSeparator())}
        testID="price-editor-keypad"
      />
    </>
  );
  if (keypadOnly) {
    return (
      // No button: screen readers would not find the keys inside one.
      <View role="group" aria-label={`${label}, ${displayText}`} {...{ onClick: focusKeyboard }} style={styles.editor}>
        {content}
      </View>
    );
  }
  return (
    <View style={styles.editor}>
      <PressArea
        testID="price-editor-display"
        accessibilityLabel={`${label}, ${displayText}`}
        onPress={focusKeyboard}
        style={sizing.keypadWidth ? { width: sizing.keypadWidth, alignSelf: "flex-start" } : undefined}
      >
        <View pointerEvents="none" ref={makeInert}>
          <AppTextInput
            label={label}
            value={displayText}
            {...{ readOnly: true, tabIndex: -1 }}
            style={[styles.amount, { fontSize: large ? 28 : 22 }]}
          />
        </View>
      </PressArea>
      {content}
    </View>
  );
}

/** A button must hold nothing that can take the focus itself. */
function makeInert(view: View | null): void {
  if (view) (view as unknown as HTMLElement).inert = true;
}

const styles = StyleSheet.create({
  editor: { gap: 6, alignItems: "stretch" },
  amount: { textAlign: "right" },
  keyboard: { position: "absolute", width: 1, height: 1, opacity: 0, padding: 0, borderWidth: 0 } as ViewStyle,
});
