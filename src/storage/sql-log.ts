/*
 * Replaces the four execute methods of a connection with ones that time the call, pass on its
 * result or error and print the statement to the console. Whether to print is decided when a
 * statement ends, so the switch also takes effect on connections wrapped long before. Parameters
 * go through a masking step on their way to the log.
 */
import type { DatabaseConnection, SqlCommand } from "../platform/sqlite";
import { SECRET_SETTING_KEYS } from "./settings-keys";

const WRAPPED = Symbol("sqlLog");
const MASK = "***";
/** Secrets also travel inside documents, such as a queued settings backup. */
const SECRET_JSON_MEMBERS = new RegExp(
  `("(?:${[...SECRET_SETTING_KEYS].join("|")})"\\s*:\\s*)"(?:[^"\\\\]|\\\\.)*"`,
  "g",
);

let isEnabled = false;

/** For developers, from the page's console; no screen calls it. */
export function setSqlLogEnabled(flag: unknown): void {
  isEnabled = Boolean(flag);
}
Object.assign(globalThis, { setSqlLogEnabled });

/** Times every statement of the connection. Wrapping it again changes nothing. */
export function wrapDatabaseForSqlLogging(connection: DatabaseConnection): DatabaseConnection {
  if (!connection || WRAPPED in connection) return connection;
  // Bound before the methods are replaced: otherwise the wrappers would call themselves, and the
  // originals would lose their `this`.
  const execute = connection.execute.bind(connection);
  const executeAsync = connection.executeAsync.bind(connection);
  const executeBatch = connection.executeBatch.bind(connection);
  const executeBatchAsync = connection.executeBatchAsync.bind(connection);

  connection.execute = (sql, params) => {
    const startedAt = performance.now();
    try {
      return execute(sql, params);
    } finally {
      // In finally, so that a statement that throws is logged as well, while its error goes on to
      // the caller.
      logStatement(startedAt, { sql, params });
    }
  };
  connection.executeAsync = async (sql, params) => {
    const startedAt = performance.now();
    try {
      // Without the await, finally would run at once and measure only the start of the statement.
      return await executeAsync(sql, params);
    } finally {
      logStatement(startedAt, { sql, params });
    }
  };
  connection.executeBatch = (commands) => {
    const startedAt = performance.now();
    try {
      return executeBatch(commands);
    } finally {
      logBatch(startedAt, commands);
    }
  };
  connection.executeBatchAsync = async (commands) => {
    const startedAt = performance.now();
    try {
      return await executeBatchAsync(commands);
    } finally {
      logBatch(startedAt, commands);
    }
  };
  Object.defineProperty(connection, WRAPPED, { value: true, enumerable: false });
  return connection;
}

/** One line for each, so that the log reads the same; the time is that of the whole batch. */
function logBatch(startedAt: number, commands: readonly SqlCommand[]): void {
  for (const command of commands) logStatement(startedAt, command);
}

function logStatement(startedAt: number, { sql, params }: SqlCommand): void {
  if (!isEnabled) return;
  const elapsedMs = (performance.now() - startedAt).toFixed(2);
  console.log(`[sql] ${elapsedMs}ms ${sql.replace(/\s+/g, " ").trim()}${describeParams(params)}`);
}

function describeParams(params: SqlCommand["params"]): string {
  if (!Array.isArray(params) || params.length === 0) return "";
  const shown = params.map((value, index) => {
    // A secret is recognized by the parameter before it, its key: [key, "abc"] is shown as [key,
    // "***"]. An empty value stays visible as empty. For the first parameter, params[-1] is
    // undefined, which is no key.
    if (SECRET_SETTING_KEYS.has(params[index - 1])) return value ? MASK : value;
    return typeof value === "string" ? value.replace(SECRET_JSON_MEMBERS, `$1"${MASK}"`) : value;
  });
  try {
    return ` ${JSON.stringify(shown)}`;
  } catch {
    return " [params]";
  }
}
