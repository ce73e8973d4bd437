/*
 * Arranges a dialog body as two columns or as one stack. The builder wraps a single render
 * function for the dialog's four layouts and tells it which way to go; that answer fits the
 * component's `vertical`, and the context its `ctx`.
 */
import type { ReactNode } from "react";
import { StyleSheet, View } from "react-native";
import type { PosDialogLayoutContext } from "./dialog-layout";

type RenderBody = (context: PosDialogLayoutContext, options: { vertical: boolean }) => ReactNode;

/** The four body properties of a `PosDialog`, from one function that is told whether to stack its columns. */
export function buildTwoColumnDialogBodies(render: RenderBody) {
  const sideBySide = (context: PosDialogLayoutContext) => render(context, { vertical: false });
  const stacked = (context: PosDialogLayoutContext) => render(context, { vertical: true });
  return { horizontal: sideBySide, horizontalSmall: sideBySide, vertical: stacked, verticalSmall: stacked };
}

export interface PosDialogTwoColumnBodyProps {
  ctx: PosDialogLayoutContext;
  vertical?: boolean;
  left: ReactNode;
  right: ReactNode;
  header?: ReactNode;
  footer?: ReactNode;
  testID?: string;
}

export function PosDialogTwoColumnBody(props: PosDialogTwoColumnBodyProps) {
  const { ctx, vertical = false, left, right, header, footer, testID } = props;
  // Stacked, this gap lies between all parts. Side by side it parts only the columns, and header
  // and footer stand off by half of it, 6 or 8.
  const gap = ctx.small ? 12 : 16;
  if (vertical) {
    return (
      <View style={[styles.fullWidth, { gap }]} testID={testID}>
        {header}
        {left}
        {right}
        {footer}
      </View>
    );
  }
  return (
    <View style={{ gap: ctx.small ? 6 : 8 }} testID={testID}>
      {header}
      <View style={[styles.fullWidth, styles.row, { gap }]} testID={testID && `${testID}-row`}>
        <View style={styles.column}>{left}</View>
        <View style={styles.column}>{right}</View>
      </View>
      {footer}
    </View>
  );
}

/**
 * Equal growth from a basis of 0 splits the row evenly whatever the columns hold: 600 wide with a
 * gap of 16 gives 292 each. Without `minWidth: 0`, long content could push a column wider than its
 * share.
 */
const styles = StyleSheet.create({
  fullWidth: { width: "100%" },
  row: { flexDirection: "row", alignItems: "flex-start" },
  column: { flexGrow: 1, flexShrink: 1, flexBasis: 0, minWidth: 0 },
});
