/*
 * Shows a modal card above a dimmed backdrop and adds a close button to it. The children are
 * searched for an action bar: if there is one the button joins it, otherwise it gets a bar of its
 * own at the end. A generated id goes through context to the title, so that the card can be
 * labelled by it.
 */
import { Children, cloneElement, isValidElement, type ReactElement, type ReactNode, useId } from "react";
import { type StyleProp, StyleSheet, View, type ViewStyle } from "react-native";
import { AppDialogTitle, DialogTitleIdContext } from "./app-dialog-title";
import { CloseButton } from "./close-button";
import { DialogBackdrop, dialogStyles, splitCardStyle } from "./dialog-card";
import { DialogActions, type DialogActionsProps, useAppTheme } from "./kit";
import { OverlayLayer } from "./overlay-layer";

export interface AppDialogProps {
  visible: boolean;
  /**
   * Called to ask for closing; the dialog stays until the caller sets visible to false. Without it
   * no close button is shown.
   */
  onDismiss?: () => void;
  /** Needed where no `AppDialogTitle` among the children names the dialog. */
  accessibilityLabel?: string;
  style?: StyleProp<ViewStyle>;
  children?: ReactNode;
  testID?: string;
  showClose?: boolean;
  /** Whether the back button and a tap beside the card dismiss. */
  dismissable?: boolean;
}

/** The dialog of the settings screens. */
export function AppDialog({ visible, ...props }: AppDialogProps) {
  // A closed dialog is unmounted, so state inside its children is lost and each opening starts
  // afresh.
  return visible ? <OpenDialog {...props} /> : null;
}

function OpenDialog(props: Omit<AppDialogProps, "visible">) {
  const { onDismiss, accessibilityLabel, children, testID, showClose = true, dismissable = true } = props;
  const { colors } = useAppTheme();
  const titleId = useId();
  // Size, background and corner values are taken out of the caller's style so that each can fall
  // back to a default below; the others are applied as they are.
  const card = splitCardStyle(props.style);
  const closeButton = showClose && onDismiss && (
    <CloseButton key="close" onPress={onDismiss} testID={testID ? `${testID}-close` : undefined} />
  );
  // toArray drops null and booleans, so a title after a condition that failed still counts as the
  // first item. Fragments are not opened: an action bar within one goes unnoticed.
  const items = Children.toArray(children);
  const hasActions = items.some(isActionBar);
  // Serves the back button and the backdrop only. The close button calls onDismiss directly and so
  // works even when dismissable is false.
  const dismiss = () => {
    if (dismissable) onDismiss?.();
  };

  return (
    <OverlayLayer onBack={dismiss}>
      <DialogBackdrop onPress={dismiss} disabled={!dismissable} testID={testID && `${testID}-backdrop`}>
        <View style={[StyleSheet.absoluteFill, styles.fog]} />
      </DialogBackdrop>
      <View style={dialogStyles.cardArea} pointerEvents="box-none">
        <View
          testID={testID}
          role="dialog"
          aria-modal
          {...{
            tabIndex: -1,
            ...(accessibilityLabel ? { "aria-label": accessibilityLabel } : { "aria-labelledby": titleId }),
          }}
          style={[
            dialogStyles.card,
            dialogStyles.raised,
            styles.card,
            isValidElement(items[0]) && items[0].type === AppDialogTitle && styles.cardWithTitle,
            card.rest,
            {
              width: card.width ?? "100%",
              maxWidth: card.maxWidth ?? 760,
              maxHeight: card.maxHeight ?? "100%",
              backgroundColor: card.backgroundColor ?? colors.surfaceContainerHigh,
              borderRadius: card.borderRadius ?? 28,
            },
          ]}
        >
          <DialogTitleIdContext value={titleId}>
            {items.map((item) => (isActionBar(item) ? cloneElement(item, {}, item.props.children, closeButton) : item))}
          </DialogTitleIdContext>
          {closeButton && !hasActions && <DialogActions>{closeButton}</DialogActions>}
        </View>
      </View>
    </OverlayLayer>
  );
}

/**
 * Compares the component itself, so a component that merely renders DialogActions is not
 * recognised, and the close button then lands in a second bar.
 */
function isActionBar(item: ReactNode): item is ReactElement<DialogActionsProps> {
  return isValidElement(item) && item.type === DialogActions;
}

const styles = StyleSheet.create({
  fog: { backgroundColor: "rgba(0, 0, 0, 0.78)" },
  card: { paddingTop: 24, overflowY: "auto" } as ViewStyle,
  // The title has a margin of its own.
  cardWithTitle: { paddingTop: 8 },
});
