/*
 * Shows a short message for a limited time or until it is tapped. The children are joined to one
 * text, which decides whether there is anything to show and restarts the timer when it changes.
 * Visibility belongs to the caller: timer and tap only call onDismiss.
 */
import { type ReactNode, use, useEffect } from "react";
import { Pressable, StyleSheet, View } from "react-native";
import { LocaleContext } from "../i18n/providers";
import { Text, useAppTheme } from "./kit";
import { MessageLayer } from "./overlay-layer";

export const APP_SNACKBAR_DURATION_MS = 2500;

export interface AppSnackbarProps {
  visible: boolean;
  onDismiss: () => void;
  children?: ReactNode;
  /** Infinity: it waits for the tap. */
  duration?: number;
}

/** The outcome of an action, at the bottom right; it goes by itself or at a tap. */
export function AppSnackbar({ visible, onDismiss, children, duration = APP_SNACKBAR_DURATION_MS }: AppSnackbarProps) {
  const { colors } = useAppTheme();
  const { t } = use(LocaleContext);
  // Pieces such as "Saved " and 3 become "Saved 3". Null and undefined join as nothing, but a lone
  // false would read as "false" without the check.
  const message = children === false ? "" : [children].flat().join("");
  const isShown = visible && message !== "";

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new message gets the full time again
  useEffect(() => {
    // Infinity must not reach setTimeout, which would treat it as no delay and dismiss at once.
    if (!isShown || duration === Number.POSITIVE_INFINITY) return;
    const timer = setTimeout(onDismiss, duration);
    // An onDismiss that is a new function on each render restarts the time too, so callers should
    // keep it stable.
    return () => clearTimeout(timer);
  }, [isShown, message, duration, onDismiss]);

  if (!isShown) return null;
  return (
    <MessageLayer>
      <View style={[styles.bubble, { backgroundColor: colors.inverseSurface }]}>
        <Text variant="bodySmall" style={{ color: colors.inverseOnSurface }}>
          {message}
        </Text>
        <Pressable
          role="button"
          aria-label={t("common.dismissMessage", "Dismiss message")}
          onPress={onDismiss}
          style={StyleSheet.absoluteFill}
        />
      </View>
    </MessageLayer>
  );
}

const styles = StyleSheet.create({
  bubble: {
    maxWidth: 280,
    paddingHorizontal: 16,
    paddingVertical: 12,
    borderRadius: 8,
    pointerEvents: "auto",
    boxShadow: "0 2px 6px 2px rgba(0, 0, 0, 0.15), 0 1px 2px rgba(0, 0, 0, 0.3)",
  } as object,
});
