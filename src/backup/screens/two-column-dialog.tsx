/*
 * Lays out a dialog with a title, a scrolling body of one or two columns, and actions that stay
 * below the body. The window's shape decides both the maximum width and whether the columns stand
 * side by side.
 */
import type { ReactNode } from "react";
import { ScrollView, StyleSheet, useWindowDimensions, View } from "react-native";
import { AppDialog } from "../../widgets/app-dialog";
import { AppDialogTitle } from "../../widgets/app-dialog-title";
import { isPortraitWindow } from "../../widgets/dialog-layout";
import { DialogActions, type IconName } from "../../widgets/kit";

export interface TwoColumnDialogProps {
  visible: boolean;
  onDismiss: () => void;
  icon: IconName;
  title: string;
  /** At most, by the way the window lies. */
  widths: { portrait: number; landscape: number };
  left: ReactNode;
  /**
   * `false` or `null` means no second column; the left one then takes the whole width in landscape
   * too.
   */
  right: ReactNode;
  actions?: ReactNode;
  testID: string;
}

/** Its columns stand above each other in an upright window. */
export function TwoColumnDialog(props: TwoColumnDialogProps) {
  const { visible, onDismiss, icon, title, widths, left, right, actions, testID } = props;
  // The hook renders the dialog again when the window changes, so turning the device rearranges
  // the columns at once.
  const isPortrait = isPortraitWindow(useWindowDimensions());
  return (
    <AppDialog
      visible={visible}
      onDismiss={onDismiss}
      style={{ maxWidth: isPortrait ? widths.portrait : widths.landscape }}
      testID={testID}
    >
      <AppDialogTitle icon={icon}>{title}</AppDialogTitle>
      <ScrollView style={styles.scroll} contentContainerStyle={[styles.body, !isPortrait && styles.sideBySide]}>
        <View style={!isPortrait && right ? styles.column : styles.wholeWidth}>{left}</View>
        {right && <View style={isPortrait ? styles.wholeWidth : styles.column}>{right}</View>}
      </ScrollView>
      <DialogActions>{actions}</DialogActions>
    </AppDialog>
  );
}

/**
 * `scroll` may shrink, so a long body scrolls instead of pushing the actions out. `column` starts
 * from a basis of 0 and grows, which makes both halves equally wide whatever they contain.
 */
const styles = StyleSheet.create({
  scroll: { flexShrink: 1 },
  body: { gap: 16, paddingHorizontal: 24, paddingBottom: 8 },
  sideBySide: { flexDirection: "row", gap: 24 },
  column: { flexGrow: 1, flexShrink: 1, flexBasis: 0, minWidth: 0, gap: 12 },
  wholeWidth: { width: "100%", gap: 12 },
});
