export const DATABASE_LOCKED_CODE = "DATABASE_LOCKED_IN_ANOTHER_TAB";

/** What browsers raise when another tab holds the exclusive access handle of the database file. */
const LOCKED_ERROR_NAMES = new Set(["DatabaseLockedError", "NoModificationAllowedError", "InvalidStateError"]);

export function createDatabaseLockedError(cause?: unknown): Error & { code: string } {
  const error = new Error("Failed to acquire OPFS access handle: database is open in another tab or process", {
    ...(cause === undefined ? {} : { cause }),
  });
  error.name = "DatabaseLockedError";
  return Object.assign(error, { code: DATABASE_LOCKED_CODE });
}

export function isDatabaseLockedError(error: unknown): boolean {
  const { name, code } = (error ?? {}) as { name?: unknown; code?: unknown };
  return LOCKED_ERROR_NAMES.has(String(name)) || code === DATABASE_LOCKED_CODE;
}
