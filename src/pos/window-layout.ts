/*
 * Decides from the window's size whether the bottom buttons get their compact layout, and passes
 * size changes on. Landscape goes by the height, portrait by the width; without an argument the
 * window is measured at the time of the call.
 */
import { Dimensions } from "react-native";
import { isPortraitWindow, SMALL_PHONE_MAX_SHORT_SIDE, type WindowSize } from "../shell/widgets/dialog-layout";

export const NARROW_PORTRAIT_BOTTOM_BUTTON_MAX_WIDTH = 750;

const currentWindow = (): WindowSize => Dimensions.get("window");

export function isSmallLandscapeBottomLayout(window: WindowSize = currentWindow()): boolean {
  return !isPortraitWindow(window) && window.height <= SMALL_PHONE_MAX_SHORT_SIDE;
}

export function isNarrowPortraitBottomLayout(window: WindowSize = currentWindow()): boolean {
  // The limit itself is included: a portrait window 750 wide is narrow, one of 751 is not.
  return isPortraitWindow(window) && window.width <= NARROW_PORTRAIT_BOTTOM_BUTTON_MAX_WIDTH;
}

export function isCompactBottomButtonLayout(window: WindowSize = currentWindow()): boolean {
  return isSmallLandscapeBottomLayout(window) || isNarrowPortraitBottomLayout(window);
}

export function subscribeBottomButtonLayout(listener: (window: WindowSize) => void): () => void {
  const subscription = Dimensions.addEventListener("change", ({ window }) => listener(window));
  return () => subscription.remove();
}
