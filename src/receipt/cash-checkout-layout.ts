/*
 * Works out how wide the cash dialog's content is and how keypad, amounts and complete button
 * share it. The content width comes from the window; from it follow the columns, then the key
 * width, the key height and the keypad height. All of it is plain arithmetic without state, so the
 * same input gives the same layout.
 */
import type { PosDialogLayoutContext } from "../widgets/dialog-layout";
import {
  POS_KEY_ASPECT_LARGE,
  POS_KEYPAD_GAP_LARGE,
  POS_KEYPAD_ROWS,
  POS_KEYPAD_SIZING_COLS,
} from "./pos-keypad-layout";

export const CASH_DIALOG_MAX_WIDTH_PORTRAIT = 420;
export const CASH_DIALOG_MAX_WIDTH_LANDSCAPE = 720;
/** What the body's side padding takes. */
export const CASH_CONTENT_PADDING_X_FOGGED = 48;
export const CASH_CONTENT_PADDING_X_FULLSCREEN = 16;

/** Of the dialog's card. */
const SIDE_MARGIN = 26;
const CARD_SHARE = 0.92;

const ROW_GAPS = (POS_KEYPAD_ROWS - 1) * POS_KEYPAD_GAP_LARGE;
const COLUMN_GAPS = (POS_KEYPAD_SIZING_COLS - 1) * POS_KEYPAD_GAP_LARGE;
/**
 * Must match the gap of the dialog's portrait column, as it counts towards the height beside the
 * keypad.
 */
const CARDS_GAP = 10;

export interface CashCheckoutLayout {
  portrait: boolean;
  small: boolean;
  contentWidth: number;
  keypadWidth: number;
  /** Beside the keypad; in portrait the whole width. */
  sideWidth: number;
  keyWidth: number;
  keyHeight: number;
  keypadHeight: number;
  completeHeight: number;
}

/**
 * A landscape window 1280 wide leaves 1228 between the margins; 92 percent of that exceeds 720, so
 * the card is 720 and its content 672. In fullscreen only insets and padding are taken off.
 */
export function getCashCheckoutContentWidth(
  context: Pick<PosDialogLayoutContext, "window" | "insets" | "portrait" | "fullscreen">,
): number {
  const { window, insets, portrait, fullscreen } = context;
  if (fullscreen) return Math.max(0, window.width - insets.left - insets.right - CASH_CONTENT_PADDING_X_FULLSCREEN);
  const available = Math.max(0, window.width - 2 * Math.max(insets.left, insets.right, SIDE_MARGIN));
  const cardWidth = Math.min(
    portrait ? CASH_DIALOG_MAX_WIDTH_PORTRAIT : CASH_DIALOG_MAX_WIDTH_LANDSCAPE,
    available * CARD_SHARE,
  );
  return Math.max(0, cardWidth - CASH_CONTENT_PADDING_X_FOGGED);
}

export function getCashCheckoutLayout(
  givenWidth: number,
  { portrait, small, bodyMaxHeight }: { portrait: boolean; small: boolean; bodyMaxHeight?: number },
): CashCheckoutLayout {
  const contentWidth = Math.max(0, givenWidth);
  const completeHeight = small && !portrait ? 52 : 56;
  let [keypadWidth, sideWidth] = [contentWidth, contentWidth];
  // Stays 0 in landscape, where the amounts stand next to the keypad and take none of its height.
  let heightBeside = 0;
  if (portrait) {
    const [cardsHeight, givenHeight] = small ? [52, 60] : [56, 64];
    // Four blocks stacked in portrait have three gaps: 56 + 64 + 56 + 30 = 206 if not small.
    heightBeside = cardsHeight + givenHeight + completeHeight + 3 * CARDS_GAP;
  } else {
    const columns = contentWidth - (small ? 8 : 12);
    // A content of 672 leaves 660 after the gap, split into 412.5 and 247.5; a small window splits
    // evenly.
    keypadWidth = columns * (small ? 1 / 2 : 5 / 8);
    sideWidth = columns - keypadWidth;
  }
  // Rounded down, so that the keys and their gaps never exceed the keypad's width.
  const keyWidth = Math.floor((keypadWidth - COLUMN_GAPS) / POS_KEYPAD_SIZING_COLS);
  const keyHeight = limitKeyHeight(Math.floor(keyWidth * POS_KEY_ASPECT_LARGE), bodyMaxHeight, heightBeside);
  const keypadHeight = POS_KEYPAD_ROWS * keyHeight + ROW_GAPS;
  return { portrait, small, contentWidth, keypadWidth, sideWidth, keyWidth, keyHeight, keypadHeight, completeHeight };
}

/**
 * Turns the key width formula around: the keypad width that keys of this width need.
 */
export const getKeypadWidth = (keyWidth: number): number => keyWidth * POS_KEYPAD_SIZING_COLS + COLUMN_GAPS;

function limitKeyHeight(keyHeight: number, bodyMaxHeight: number | undefined, heightBeside: number): number {
  if (bodyMaxHeight === undefined) return keyHeight;
  const limit = Math.floor((Math.max(0, bodyMaxHeight - heightBeside) - ROW_GAPS) / POS_KEYPAD_ROWS);
  // Where the rest leaves no room for even a key of 1, the limit is ignored and the keys keep
  // their height, rather than becoming zero or negative.
  return limit > 0 ? Math.min(keyHeight, limit) : keyHeight;
}
