import { openChannel } from "../channel/page-side";
import type { SqliteEngine } from "../sqlite";

/** SQLite in a worker, on the browser's private file system. */
export function openBrowserSqlite(): Promise<SqliteEngine> {
  return openChannel(new Worker(new URL("./sqlite-worker.ts", import.meta.url), { type: "module" }));
}
