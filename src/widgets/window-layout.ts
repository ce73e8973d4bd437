/*
 * Sorts windows into layouts for the bottom buttons and holds the sizes to go with them. The
 * checks read the current window unless given one; the subscription hands over the new window, so
 * that a listener can check again.
 */
import { Dimensions } from "react-native";
import { isPortraitWindow, SMALL_PHONE_MAX_SHORT_SIDE, type WindowSize } from "./dialog-layout";

export const NARROW_PORTRAIT_BOTTOM_BUTTON_MAX_WIDTH = 750;

export const BOTTOM_BUTTON_MIN_HEIGHT = 100;
export const BOTTOM_BUTTON_MIN_HEIGHT_COMPACT = 68;
export const BOTTOM_BUTTON_MIN_HEIGHT_SMALL = 52;
export const BOTTOM_BUTTON_PADDING = {
  stacked: { horizontal: 8, vertical: 14, gap: 0 },
  compact: { horizontal: 4, vertical: 8, gap: 2 },
  small: { horizontal: 4, vertical: 3, gap: 1 },
} as const;
export const BOTTOM_BUTTON_ICON_SIZE = { stacked: 40, compact: 28, small: 20 } as const;

const currentWindow = (): WindowSize => Dimensions.get("window");

export function isSmallLandscapeBottomLayout(window: WindowSize = currentWindow()): boolean {
  return !isPortraitWindow(window) && window.height <= SMALL_PHONE_MAX_SHORT_SIDE;
}

/**
 * A width of exactly 750 still counts as narrow.
 */
export function isNarrowPortraitBottomLayout(window: WindowSize = currentWindow()): boolean {
  return isPortraitWindow(window) && window.width <= NARROW_PORTRAIT_BOTTOM_BUTTON_MAX_WIDTH;
}

export function isCompactBottomButtonLayout(window: WindowSize = currentWindow()): boolean {
  return isSmallLandscapeBottomLayout(window) || isNarrowPortraitBottomLayout(window);
}

/**
 * The listener hears only of later changes, not of the window at the time of subscribing. The
 * returned function ends the subscription.
 */
export function subscribeBottomButtonLayout(listener: (window: WindowSize) => void): () => void {
  const subscription = Dimensions.addEventListener("change", ({ window }) => listener(window));
  return () => subscription.remove();
}
