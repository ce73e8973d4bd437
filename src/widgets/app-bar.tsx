/*
 * Builds the top bar of a screen in two layers: a shell that gives its children the background and
 * shadow, and a ready-made bar that fills this shell with a back action and a title. Where back
 * leads is up to the caller's onBack.
 */
import { type ReactNode, use } from "react";
import { StyleSheet, View, type ViewStyle } from "react-native";
import { LocaleContext } from "../i18n/providers";
import { Text, useAppTheme } from "./kit";
import { PosAppBarAction } from "./pos-app-bar-action";

/** The bar at the top of a screen; the content scrolls beneath its shadow. */
export function PosAppBarShell({ children }: { children: ReactNode }) {
  const { colors } = useAppTheme();
  return (
    <View role="banner" style={[styles.bar, { backgroundColor: colors.background }]}>
      {children}
    </View>
  );
}

export interface ScreenBarProps {
  title: string;
  onBack: () => void;
  backTestID: string;
}

/** For screens that lie over the sales screen. */
export function ScreenBar({ title, onBack, backTestID }: ScreenBarProps) {
  const { t } = use(LocaleContext);
  return (
    <PosAppBarShell>
      <PosAppBarAction icon="arrow-left" accessibilityLabel={t("common.back")} testID={backTestID} onPress={onBack} />
      <Text variant="titleLarge" role="heading" numberOfLines={1} style={styles.title}>
        {title}
      </Text>
    </PosAppBarShell>
  );
}

/**
 * The zIndex lifts the bar above the content that follows it in the tree, which could otherwise
 * paint over the shadow. The title may shrink, so a long one is cut within its single line.
 */
const styles = StyleSheet.create({
  bar: {
    flexDirection: "row",
    alignItems: "center",
    minHeight: 64,
    paddingHorizontal: 4,
    zIndex: 1,
    boxShadow: "0 2px 3px rgba(0, 0, 0, 0.3), 0 6px 10px 4px rgba(0, 0, 0, 0.15)",
  } as ViewStyle,
  title: { flexShrink: 1, marginLeft: 4 },
});
