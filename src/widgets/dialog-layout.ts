/*
 * Works out a dialog's measures from the window size: its mode, the height that the dialog and its
 * body may take, and the scrollbar's thumb. getLayoutContext picks the mode and the outer height
 * first; getBodyContext then narrows that context to what title, footer and padding leave over.
 * Heights are cut off at 0, so a tiny window can't yield negative ones.
 */
import { Dimensions } from "react-native";

export interface WindowSize {
  width: number;
  height: number;
}

export const POS_DIALOG_LAYOUT = {
  horizontal: "horizontal",
  vertical: "vertical",
  horizontalSmall: "horizontalSmall",
  verticalSmall: "verticalSmall",
} as const;
export type PosDialogLayoutMode = keyof typeof POS_DIALOG_LAYOUT;

/** The largest short side of a small phone's window; other layouts than those of dialogs use it too. */
export const SMALL_PHONE_MAX_SHORT_SIDE = 450;

export interface PosDialogLayoutContext {
  mode: PosDialogLayoutMode;
  window: WindowSize;
  insets: { top: number; right: number; bottom: number; left: number };
  padTop: number;
  padBottom: number;
  portrait: boolean;
  small: boolean;
  fullscreen: boolean;
  /** What the whole dialog may take. */
  maxHeight: number;
  /** What is left of it for the body's own content. */
  bodyMaxHeight: number;
}

const CARD_MARGIN_Y = 44;
const FULLSCREEN_PAD_TOP = 8;
const TITLE_HEIGHT = { card: 60, fullscreen: 56 };
const FOOTER_HEIGHT = 56;
export const BODY_PADDING_Y = { card: 12, fullscreen: 8 };

const currentWindow = (): WindowSize => Dimensions.get("window");

export function isPortraitWindow({ width, height }: WindowSize = currentWindow()): boolean {
  // A square window counts as portrait.
  return height >= width;
}

export function isPosDialogSmall({ width, height }: WindowSize = currentWindow()): boolean {
  return Math.min(width, height) <= SMALL_PHONE_MAX_SHORT_SIDE;
}

export function getPosDialogLayoutMode(window: WindowSize = currentWindow()): PosDialogLayoutMode {
  if (isPosDialogSmall(window)) return isPortraitWindow(window) ? "verticalSmall" : "horizontalSmall";
  return isPortraitWindow(window) ? "vertical" : "horizontal";
}

export function isPosDialogFullscreen(mode: string): boolean {
  return mode === "verticalSmall" || mode === "horizontalSmall";
}

export function getLayoutContext(window: WindowSize, forceFullscreen = false): PosDialogLayoutContext {
  const portrait = isPortraitWindow(window);
  // Forcing changes the mode and what follows from it, but not small, which still describes the
  // window: 1280 x 800 then gives horizontalSmall with small false.
  const mode = forceFullscreen ? (portrait ? "verticalSmall" : "horizontalSmall") : getPosDialogLayoutMode(window);
  const fullscreen = isPosDialogFullscreen(mode);
  // A card keeps 44 free above and below, so a window 800 high leaves it 712; fullscreen gives up
  // just 8 at the top.
  const [padTop, padBottom] = fullscreen ? [FULLSCREEN_PAD_TOP, 0] : [CARD_MARGIN_Y, CARD_MARGIN_Y];
  const maxHeight = Math.max(0, window.height - padTop - padBottom);
  return {
    mode,
    window,
    insets: { top: padTop, right: 0, bottom: padBottom, left: 0 },
    padTop,
    padBottom,
    portrait,
    small: isPosDialogSmall(window),
    fullscreen,
    maxHeight,
    bodyMaxHeight: maxHeight,
  };
}

export interface DialogChrome {
  hideChrome: boolean;
  hasClose: boolean;
}

/** How high the scrolling body may be in a dialog of the given height. */
export function getBodyScrollHeight(available: number, fullscreen: boolean, chrome: DialogChrome): number {
  // With the chrome hidden there is neither title nor footer to subtract, whatever hasClose says.
  if (chrome.hideChrome) return Math.max(0, available);
  const title = fullscreen ? TITLE_HEIGHT.fullscreen : TITLE_HEIGHT.card;
  return Math.max(0, available - title - (chrome.hasClose ? FOOTER_HEIGHT : 0));
}

/** The context for the body, which knows the room that title and footer leave to it. */
export function getBodyContext(
  context: PosDialogLayoutContext,
  cardMaxHeight: number,
  liveWindow: WindowSize,
  chrome: DialogChrome,
): PosDialogLayoutContext {
  const { fullscreen } = context;
  // In fullscreen cardMaxHeight plays no part; the live window counts, which may differ from the
  // one in the context.
  const available = fullscreen ? liveWindow.height : cardMaxHeight;
  const padding = chrome.hideChrome ? 0 : fullscreen ? BODY_PADDING_Y.fullscreen : BODY_PADDING_Y.card;
  // The padding counts twice, above and below: a card of 712 with title and footer leaves 712 - 60
  // - 56 - 24 = 572.
  const bodyMaxHeight = Math.max(0, getBodyScrollHeight(available, fullscreen, chrome) - 2 * padding);
  if (!fullscreen) return { ...context, bodyMaxHeight };
  const insets = { top: 0, right: 0, bottom: 0, left: 0 };
  return { ...context, window: liveWindow, insets, maxHeight: available, bodyMaxHeight };
}

export interface ScrollbarMetrics {
  trackHeight: number;
  thumbHeight: number;
  thumbTop: number;
  maxScroll: number;
}

const TRACK_MARGIN_Y = 6;
const MIN_THUMB_HEIGHT = 24;

export function getScrollbarMetrics(
  layoutHeight: number,
  contentHeight: number,
  offset: number,
): ScrollbarMetrics | undefined {
  const trackHeight = layoutHeight - 2 * TRACK_MARGIN_Y;
  // An overflow of 1 or less gets no scrollbar, nor does a layout of 12 or less, whose track would
  // have no height.
  if (contentHeight <= layoutHeight + 1 || trackHeight <= 0) return undefined;
  const proportional = Math.round((layoutHeight / contentHeight) * trackHeight);
  // The track's height is applied last, so on a track shorter than 24 the thumb fills it instead
  // of sticking out.
  const thumbHeight = Math.min(trackHeight, Math.max(MIN_THUMB_HEIGHT, proportional));
  const maxScroll = Math.max(1, contentHeight - layoutHeight);
  // Offsets below 0 or past the end leave the thumb at the end of its track.
  const progress = Math.min(1, Math.max(0, offset / maxScroll));
  return { trackHeight, thumbHeight, maxScroll, thumbTop: Math.round(progress * (trackHeight - thumbHeight)) };
}
