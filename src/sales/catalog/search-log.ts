/**
 * Writes to the console at three levels, each entry led by one tag.
 */
const TAG = "[KolvaniSearch]";

export const searchLog = (...values: unknown[]) => console.log(TAG, ...values);
export const searchWarn = (...values: unknown[]) => console.warn(TAG, ...values);
export const searchError = (...values: unknown[]) => console.error(TAG, ...values);
