/*
 * The common frame of the side panels: a header, the content and a bar of tiles ending with Close.
 * It holds no state; the panel passes in the content, any extra tiles and what closing means. The
 * frame either fills its parent, leaving scrolling to the content, or grows with the content while
 * the page scrolls.
 */
import { type ReactNode, use } from "react";
import { StyleSheet, View, type ViewStyle } from "react-native";
import { LocaleContext } from "../i18n/providers";
import { BottomButton, BottomButtonBar } from "../tiles/footer-tiles";
import type { BindPanelAction } from "../tiles/panel-actions";
import { Text, useAppTheme } from "../widgets/kit";

export interface SidePanelProps {
  /** The whole page scrolls. */
  documentScroll: boolean;
  onClose: () => void;
  onBindBack: BindPanelAction;
}

export interface PanelFrameProps {
  documentScroll: boolean;
  title: string;
  testID: string;
  /** Beside the title. */
  controls?: ReactNode;
  children: ReactNode;
  /** Beside the Close tile. */
  actions?: ReactNode;
  onClose: () => void;
  /** A finger is on the fog, which closes as well. */
  isCloseHeld: boolean;
}

/** A panel beside the catalog: title, content, and a row of tiles that ends with Close. */
export function PanelFrame({ documentScroll, title, testID, controls, children, actions, ...close }: PanelFrameProps) {
  const { colors } = useAppTheme();
  // False when the page scrolls, which React Native ignores as a style: frame and content then
  // take their natural height.
  const fill = !documentScroll && styles.fill;
  // When the page scrolls, the bar sticks to the bottom and needs a background of its own, or the
  // content passing beneath would show through. The Close tile's testID is derived from the
  // panel's: "panel-order-search" gives "panel-order-search-close".
  return (
    <View testID={testID} style={[fill, { backgroundColor: colors.surfaceContainerLowest }]}>
      <View style={styles.header}>
        <Text variant="titleMedium" numberOfLines={1} style={styles.title}>
          {title}
        </Text>
        {controls}
      </View>
      <View style={[fill, styles.content]}>{children}</View>
      <BottomButtonBar
        style={[styles.bar, documentScroll && [styles.inSight, { backgroundColor: colors.surfaceContainerLowest }]]}
      >
        {actions}
        <CloseTile {...close} testID={`${testID}-close`} />
      </BottomButtonBar>
    </View>
  );
}

export interface CloseTileProps {
  onClose: () => void;
  isCloseHeld: boolean;
  testID: string;
}

/**
 * While isCloseHeld is true the tile is drawn as active, so a finger on the fog shows on the tile
 * that does the same.
 */
export function CloseTile({ onClose, isCloseHeld, testID }: CloseTileProps) {
  const { t } = use(LocaleContext);
  return (
    <BottomButton
      icon="close"
      label={t("common.close", "Close")}
      tone="danger"
      active={isCloseHeld}
      onPress={onClose}
      testID={testID}
    />
  );
}

/**
 * React Native's types don't know "sticky", a position of the web, hence the cast through unknown.
 */
const styles = StyleSheet.create({
  fill: { flex: 1, minHeight: 0 },
  header: { flexDirection: "row", alignItems: "center", gap: 8, minHeight: 52, paddingHorizontal: 12 },
  title: { flex: 1, minWidth: 0 },
  content: { paddingHorizontal: 12 },
  bar: { padding: 8 },
  // However long the list above is.
  inSight: { position: "sticky", bottom: 0 } as unknown as ViewStyle,
});
