import type { ReactNode } from "react";
import { StyleSheet, View } from "react-native";
import type { PosDialogLayoutContext } from "../widgets/dialog-layout";
import { PosDialog } from "../widgets/pos-dialog";

export interface LineDialogProps {
  /** For screen readers: the form shows no title. */
  title: string;
  testID: string;
  onDismiss: () => void;
  children: (layout: { stacked: boolean; compact: boolean }) => ReactNode;
}

/** The whole window for one line of a receipt, whatever its size. */
export function LineDialog({ title, testID, onDismiss, children }: LineDialogProps) {
  const renderBody = ({ portrait, small }: PosDialogLayoutContext) => (
    <View style={styles.body}>{children({ stacked: portrait, compact: small })}</View>
  );
  return (
    <PosDialog visible forceFullscreen hideChrome title={title} testID={testID} onDismiss={onDismiss}>
      {renderBody}
    </PosDialog>
  );
}

// The label of the first field rises above its frame.
const styles = StyleSheet.create({ body: { paddingTop: 4 } });
