/*
 * Shows a modal dialog in an overlay layer, as a card over a blurred backdrop or filling the
 * window. The window size becomes a layout context, which picks the body and resolves the
 * properties given as functions. Title bar, scrolling body and Close bar are built once and put
 * into either frame. The back button and backdrop taps pass through a check of `dismissable`,
 * whereas the Close button calls the handler directly.
 */
import { type ReactNode, useId, useState } from "react";
import { type StyleProp, StyleSheet, useWindowDimensions, View, type ViewStyle } from "react-native";
import { AppDialogTitle, DialogTitleIdContext } from "./app-dialog-title";
import { CloseButton } from "./close-button";
import { DialogBlurBackdrop } from "./dialog-blur";
import { DialogBackdrop, dialogStyles, splitCardStyle } from "./dialog-card";
import {
  BODY_PADDING_Y,
  getBodyContext,
  getBodyScrollHeight,
  getLayoutContext,
  type PosDialogLayoutContext,
  type PosDialogLayoutMode,
} from "./dialog-layout";
import { DialogScroll } from "./dialog-scroll";
import { fadeColor } from "./fade-color";
import { DialogActions, type IconName, useAppTheme } from "./kit";
import { OverlayLayer } from "./overlay-layer";

type ByLayout<Value> = Value | ((context: PosDialogLayoutContext) => Value);

/**
 * A layout's own body of null counts as absent, and `children` is shown; `false` counts as given
 * and leaves the body empty.
 */
export interface PosDialogProps extends Partial<Record<PosDialogLayoutMode, ByLayout<ReactNode>>> {
  /** The body, unless the present layout has its own. */
  children?: ByLayout<ReactNode>;
  visible?: boolean;
  /**
   * Without it there is no Close button, whatever `showClose` says.
   */
  onDismiss?: () => void;
  /** Whether the back button and a tap beside the card dismiss. The Close button always does. */
  dismissable?: boolean;
  showClose?: ByLayout<boolean>;
  title?: ReactNode;
  titleIcon?: IconName;
  titleIconColor?: string;
  onSettingsPress?: () => void;
  settingsTestID?: string;
  testID?: string;
  maxWidth?: ByLayout<number>;
  maxHeight?: ByLayout<number>;
  /** Of the card. */
  style?: StyleProp<ViewStyle>;
  contentStyle?: StyleProp<ViewStyle>;
  forceFullscreen?: boolean;
  /** The body keeps what is typed outside of its layout, and is laid out anew when the window turns. */
  followsWindow?: boolean;
  /** The body is all there is. Screen readers still hear `title`. */
  hideChrome?: boolean;
}

/** The dialog of the sales screen: a card over fog, or the whole window on a small phone. */
export function PosDialog({ visible, ...props }: PosDialogProps) {
  // Hiding unmounts the dialog, so the body's state is dropped and the next opening measures the
  // window afresh.
  return visible ? <OpenDialog {...props} /> : null;
}

function OpenDialog({ dismissable = true, onDismiss, hideChrome = false, testID, ...props }: PosDialogProps) {
  const { colors, dark } = useAppTheme();
  const titleId = useId();
  const liveWindow = useWindowDimensions();
  // An on-screen keyboard or a rotation must not throw away what was typed into this layout's body.
  const [openedWindow] = useState(liveWindow);
  // Only the choice of layout is held to the opening size; the body context and the full-screen
  // scroll height below still follow the live window.
  const context = getLayoutContext(props.followsWindow ? liveWindow : openedWindow, props.forceFullscreen);
  const { fullscreen } = context;

  const card = splitCardStyle(fullscreen ? undefined : props.style);
  // The card's style goes first, then `maxHeight`, then the layout's default: a style of 500 beats
  // a `maxHeight` of 600. The cast converts nothing, so the style has to give a number here, not a
  // percentage.
  const cardMaxHeight =
    (card.maxHeight as number | undefined) ?? resolve(props.maxHeight, context) ?? context.maxHeight;
  // Settled ahead of the height calculations, because they are told which bars share the room with
  // the body.
  const hasClose = !hideChrome && Boolean(onDismiss && resolve(props.showClose ?? true, context));
  const chrome = { hideChrome, hasClose };
  const bodyContext = getBodyContext(context, cardMaxHeight, liveWindow, chrome);
  // Full screen starts from the live window, a card from its limit: in a window 700 high, that is
  // 700 for the one and 500 for a card limited to 500.
  const bodyScrollHeight = getBodyScrollHeight(fullscreen ? liveWindow.height : cardMaxHeight, fullscreen, chrome);

  // Paints the whole dialog when the chrome is hidden; otherwise just the title and Close bars use
  // it, faded, and the body has a colour of its own.
  const surfaceColor = (card.backgroundColor as string | undefined) ?? colors.surfaceContainerHigh;
  const chromeColor = fadeColor(surfaceColor, 0.8);
  const paddingVertical = hideChrome || fullscreen ? BODY_PADDING_Y.fullscreen : BODY_PADDING_Y.card;

  // Shared by back button, Escape and backdrop. When it does nothing, the overlay layer still
  // counts the back press as handled, so the screen beneath does not go back instead.
  const dismiss = () => {
    if (dismissable) onDismiss?.();
  };
  // The overlay layer finds the dialog by its role and focuses it if nothing inside has the focus
  // yet, which needs the `tabIndex`. The spoken name comes from the title bar or, without one,
  // from `title` as a string; an element there would be read as "[object Object]".
  const dialogProps = {
    testID,
    role: "dialog",
    "aria-modal": true,
    tabIndex: -1,
    ...(hideChrome ? { "aria-label": String(props.title ?? "") || undefined } : { "aria-labelledby": titleId }),
  } as const;

  const content = (
    <>
      {!hideChrome && (
        <View testID="pos-dialog-title-bar" style={[styles.fixed, { backgroundColor: chromeColor }]}>
          <DialogTitleIdContext value={titleId}>
            <AppDialogTitle
              icon={props.titleIcon}
              iconColor={props.titleIconColor}
              onSettingsPress={props.onSettingsPress}
              settingsTestID={props.settingsTestID}
              style={fullscreen ? styles.fullscreenTitle : styles.cardTitle}
            >
              {props.title}
            </AppDialogTitle>
          </DialogTitleIdContext>
        </View>
      )}
      <View
        testID="pos-dialog-body-wrap"
        style={[
          fullscreen ? styles.fullscreenBody : styles.cardBody,
          { maxHeight: bodyScrollHeight },
          !hideChrome && { backgroundColor: colors.surfaceContainerLow },
        ]}
      >
        <DialogScroll
          style={[{ paddingHorizontal: fullscreen ? 8 : 24, maxHeight: bodyScrollHeight }, props.contentStyle]}
          contentStyle={{ width: "100%", paddingVertical }}
        >
          {resolve(props[context.mode] ?? props.children, bodyContext)}
        </DialogScroll>
      </View>
      {hasClose && (
        <DialogActions
          testID="pos-dialog-actions-bar"
          style={{
            ...styles.footer,
            paddingHorizontal: fullscreen ? 10 : 22,
            backgroundColor: chromeColor,
          }}
        >
          <CloseButton size="extra-small" onPress={onDismiss} testID={testID ? `${testID}-close` : undefined} />
        </DialogActions>
      )}
    </>
  );

  // Full screen has no backdrop to tap, which leaves the back button, Escape and Close.
  if (fullscreen) {
    return (
      <OverlayLayer onBack={dismiss}>
        <View {...dialogProps} style={[styles.fullscreen, hideChrome && { backgroundColor: surfaceColor }]}>
          {!hideChrome && <DialogBlurBackdrop dark={dark} />}
          {content}
        </View>
      </OverlayLayer>
    );
  }

  // The card area lets presses through beside the card, so that they reach the backdrop.
  // `card.rest` stands before the sizes, which therefore win. By default, an area 700 wide gives a
  // card of 644, and one of 1000 gives 760 instead of 920.
  return (
    <OverlayLayer onBack={dismiss}>
      <DialogBackdrop onPress={dismiss} disabled={!dismissable} testID={testID && `${testID}-backdrop`}>
        <DialogBlurBackdrop dark={dark} testID={testID && `${testID}-backdrop-blur`} />
      </DialogBackdrop>
      <View style={dialogStyles.cardArea} pointerEvents="box-none">
        <View
          {...dialogProps}
          style={[
            dialogStyles.card,
            hideChrome && [dialogStyles.raised, { backgroundColor: surfaceColor }],
            card.rest,
            {
              width: card.width ?? "92%",
              maxWidth: card.maxWidth ?? resolve(props.maxWidth, context) ?? 760,
              maxHeight: cardMaxHeight,
              borderRadius: card.borderRadius ?? 28,
            },
          ]}
        >
          {content}
        </View>
      </View>
    </OverlayLayer>
  );
}

/**
 * Undefined passes through, so that callers can chain their defaults with `??`.
 */
function resolve<Value>(value: ByLayout<Value> | undefined, context: PosDialogLayoutContext): Value | undefined {
  return typeof value === "function" ? (value as (context: PosDialogLayoutContext) => Value)(context) : value;
}

/**
 * The bars keep their height and the body alone gives way; `minHeight: 0` lets it become lower
 * than its content, which then scrolls. In full screen it also grows, up to its `maxHeight`.
 */
const styles = StyleSheet.create({
  fullscreen: { position: "absolute", inset: 0, outlineStyle: "none" } as ViewStyle,
  fullscreenTitle: { margin: 4 },
  fullscreenBody: { flexGrow: 1, flexShrink: 1, minHeight: 0 },
  cardTitle: { marginVertical: 6, marginHorizontal: 10 },
  cardBody: { flexShrink: 1, minHeight: 0 },
  fixed: { flexGrow: 0, flexShrink: 0 },
  footer: { flexGrow: 0, flexShrink: 0, paddingTop: 12, paddingBottom: 12 },
});
