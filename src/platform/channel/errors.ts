import type { ErrorFacts } from "./codec";

/** What can go wrong between the page and its database, apart from SQLite's own errors. */
export const CHANNEL_ERRORS = {
  unreachable: {
    name: "DatabaseConnectionError",
    code: "DATABASE_UNREACHABLE",
    message: "The database can't be reached: the till's host doesn't answer",
  },
  interrupted: {
    name: "DatabaseConnectionError",
    code: "DATABASE_INTERRUPTED",
    message: "The connection to the database broke off; whether the last statement was carried out is unknown",
  },
  timedOut: {
    name: "DatabaseConnectionError",
    code: "DATABASE_TIMEOUT",
    message: "The database didn't answer in time; whether the last statement was carried out is unknown",
  },
  transactionLost: {
    name: "DatabaseConnectionError",
    code: "DATABASE_TRANSACTION_LOST",
    message:
      "The connection to the database broke off inside a transaction, which was undone; roll back and start again",
  },
  missing: {
    name: "DatabaseFileError",
    code: "DATABASE_MISSING",
    message: "The database file, which was in use before, is missing or empty",
  },
  /** Name and code are what the storage layer recognises as a foreign lock. */
  locked: {
    name: "DatabaseLockedError",
    code: "DATABASE_LOCKED_IN_ANOTHER_TAB",
    message: "Failed to acquire OPFS access handle: database is open in another tab or process",
  },
} satisfies Record<string, ErrorFacts>;

/** The host closes a page's database socket with this code while another page holds the database. */
export const LOCKED_CLOSE_CODE = 4409;
