import type { ReactNode } from "react";
import type { PosDialogLayoutContext } from "../shell/widgets/dialog-layout";
import { PosDialog } from "../shell/widgets/pos-dialog";

export interface LineDialogProps {
  /** For screen readers: the form shows no title. */
  title: string;
  testID: string;
  onDismiss: () => void;
  children: (layout: { stacked: boolean; compact: boolean }) => ReactNode;
}

/** The whole window for one line of a receipt, whatever its size. */
export function LineDialog({ title, testID, onDismiss, children }: LineDialogProps) {
  const renderBody = ({ portrait, small }: PosDialogLayoutContext) => children({ stacked: portrait, compact: small });
  return (
    <PosDialog
      visible
      forceFullscreen
      hideChrome
      title={title}
      testID={testID}
      onDismiss={onDismiss}
      horizontalSmall={renderBody}
      verticalSmall={renderBody}
    />
  );
}
