/*
 * Holds the parts from which a dialog's surroundings are built: a pressable backdrop that fills
 * its parent, the styles of the card and the area that centres it, and a function that sorts a
 * caller's style for the card.
 */
import { type ReactNode, use } from "react";
import { Pressable, type StyleProp, StyleSheet, type ViewStyle } from "react-native";
import { LocaleContext } from "../i18n/providers";

export interface DialogBackdropProps {
  onPress: () => void;
  disabled: boolean;
  testID?: string;
  children: ReactNode;
}

/** Beside the card. The keyboard has Escape and the Close button for it. */
export function DialogBackdrop({ onPress, disabled, testID, children }: DialogBackdropProps) {
  const { t } = use(LocaleContext);
  return (
    <Pressable
      role="button"
      aria-label={t("common.close", "Close")}
      onPress={onPress}
      disabled={disabled}
      {...{ tabIndex: -1 }}
      testID={testID}
      style={[StyleSheet.absoluteFill, { cursor: "auto" } as object]}
    >
      {children}
    </Pressable>
  );
}

/** A caller's card style, apart from what the dialog itself decides on. The card is always centred. */
export function splitCardStyle(style: StyleProp<ViewStyle>) {
  // Flattening a missing style gives undefined, hence the empty object. Of the five fields named
  // here, those the caller didn't set come back undefined.
  const { width, maxWidth, maxHeight, backgroundColor, borderRadius, ...rest } = StyleSheet.flatten(style) ?? {};
  // Taken out and dropped, since they would work against the centring by cardArea.
  const { alignSelf: _align, marginHorizontal: _marginX, marginVertical: _marginY, ...others } = rest;
  return { width, maxWidth, maxHeight, backgroundColor, borderRadius, rest: others };
}

/**
 * The vertical padding of 44 in cardArea matches CARD_MARGIN_Y in dialog-layout.ts, from which a
 * card's greatest height is reckoned, so the two must change together.
 */
export const dialogStyles = StyleSheet.create({
  cardArea: {
    position: "absolute",
    inset: 0,
    paddingHorizontal: 26,
    paddingVertical: 44,
    alignItems: "center",
    justifyContent: "center",
  } as ViewStyle,
  card: { flexShrink: 1, overflow: "hidden", outlineStyle: "none" } as ViewStyle,
  raised: { boxShadow: "0 4px 8px 3px rgba(0, 0, 0, 0.15), 0 1px 3px rgba(0, 0, 0, 0.3)" } as ViewStyle,
});
