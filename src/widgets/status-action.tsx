import { type ReactNode, useEffect, useRef, useState } from "react";
import { navigateToSettings } from "./admin-gate";
import type { PosDialogLayoutContext } from "./dialog-layout";
import { type IconName, useAppTheme } from "./kit";
import { PosAppBarAction } from "./pos-app-bar-action";
import { PosDialog } from "./pos-dialog";
import { buildTwoColumnDialogBodies } from "./pos-dialog-two-column-body";
import type { SettingsSectionId } from "./settings-sections";
import { onStatusDialogOpen, type StatusDialogName } from "./status-dialogs";

const REREAD_MS = 1000;
/** So that the grace has passed for certain when the icon is drawn again. */
const GRACE_MARGIN_MS = 50;

export interface StatusActionProps {
  icon: IconName;
  /** Tells the health at a glance; muted by default: nothing to watch. */
  color?: string;
  /** Of the dialog, and the icon's name. */
  title: string;
  testID: string;
  /** By which other screens ask for the dialog. */
  dialogName?: StatusDialogName;
  /** Where the dialog's cog leads. */
  section?: SettingsSectionId;
  maxWidth: { portrait: number; landscape: number };
  /** Each time the dialog opens, by whatever way. */
  onOpen?: () => void;
  /** By whatever way, also with the whole screen. */
  onClose?: () => void;
  /** Each second while it is open. */
  onReread?: () => void;
  /** Nothing closes the dialog while something runs whose outcome it has to tell. */
  isLocked?: boolean;
  renderBody: (context: PosDialogLayoutContext, options: { vertical: boolean; close: () => void }) => ReactNode;
}

/** An icon of the app bar that tells how a service is doing, and the dialog with the details. */
export function StatusAction(props: StatusActionProps) {
  const { icon, color, title, testID, dialogName, section, maxWidth, isLocked = false, renderBody } = props;
  const { colors } = useAppTheme();
  const [isOpen, setIsOpen] = useState(false);
  const close = () => {
    if (!isLocked) setIsOpen(false);
  };
  const calls = useRef(props);
  useEffect(() => {
    calls.current = props;
  });

  useEffect(
    () =>
      onStatusDialogOpen((name) => {
        if (name === dialogName) setIsOpen(true);
      }),
    [dialogName],
  );
  useEffect(() => {
    if (!isOpen) return;
    calls.current.onOpen?.();
    const timer = setInterval(() => calls.current.onReread?.(), REREAD_MS);
    return () => {
      clearInterval(timer);
      calls.current.onClose?.();
    };
  }, [isOpen]);

  const openSettings = () => {
    if (isLocked) return;
    close();
    navigateToSettings(section);
  };
  const bodies = buildTwoColumnDialogBodies((context, { vertical }) => renderBody(context, { vertical, close }));
  return (
    <>
      <PosAppBarAction
        icon={icon}
        color={color ?? colors.onSurfaceVariant}
        accessibilityLabel={title}
        testID={testID}
        onPress={() => setIsOpen(true)}
      />
      <PosDialog
        visible={isOpen}
        onDismiss={close}
        title={title}
        titleIcon={icon}
        testID={`dialog-${testID}`}
        maxWidth={({ window }) => (window.height >= window.width ? maxWidth.portrait : maxWidth.landscape)}
        onSettingsPress={section && openSettings}
        {...bodies}
      />
    </>
  );
}

/** Whether the last good status is recent enough to count; draws again when it no longer is. */
export function useGrace(lastOkAt: number | null, graceMs: number): boolean {
  const [, redraw] = useState(0);
  useEffect(() => {
    const remainingMs = lastOkAt === null ? 0 : graceMs - (Date.now() - lastOkAt);
    if (remainingMs <= 0) return;
    const timer = setTimeout(() => redraw((count) => count + 1), remainingMs + GRACE_MARGIN_MS);
    return () => clearTimeout(timer);
  }, [lastOkAt, graceMs]);
  return lastOkAt !== null && Date.now() - lastOkAt < graceMs;
}
