import { openChannel } from "../channel/page-side";
import type { SqliteEngine } from "../sqlite";

/** SQLite in the device host, reached over a WebSocket that a worker holds. */
export function openDeviceSqlite(location = ""): Promise<SqliteEngine> {
  return openChannel(new Worker(new URL("./sqlite-worker.ts", import.meta.url), { type: "module" }), location);
}
