/*
 * Creates the error for a database locked by another tab and recognises it, whether it was made
 * here or raised by the browser.
 */
import { CHANNEL_ERRORS } from "../platform/channel/errors";

const LOCKED = CHANNEL_ERRORS.locked;
export const DATABASE_LOCKED_CODE = LOCKED.code;

/** What browsers raise when another tab holds the exclusive access handle of the database file. */
const LOCKED_ERROR_NAMES = new Set([LOCKED.name, "NoModificationAllowedError", "InvalidStateError"]);

export function createDatabaseLockedError(cause?: unknown): Error & { code: string } {
  const error = new Error(LOCKED.message, {
    ...(cause === undefined ? {} : { cause }),
  });
  error.name = LOCKED.name;
  return Object.assign(error, { code: DATABASE_LOCKED_CODE });
}

export function isDatabaseLockedError(error: unknown): boolean {
  // Anything may be thrown, null included, and destructuring null would itself throw. A matching
  // name or code is enough.
  const { name, code } = (error ?? {}) as { name?: unknown; code?: unknown };
  return LOCKED_ERROR_NAMES.has(String(name)) || code === DATABASE_LOCKED_CODE;
}
