export const POS_KEYPAD_ROWS = 4;
/** Keys are as wide as if there were this many columns. */
export const POS_KEYPAD_SIZING_COLS = 6;
export const POS_KEYPAD_GAP = 6;
export const POS_KEYPAD_GAP_LARGE = 8;
/** Height by width. */
export const POS_KEY_ASPECT = 1;
export const POS_KEY_ASPECT_LARGE = 1;
