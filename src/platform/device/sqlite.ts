import { openChannel } from "../channel/page-side";
import { getHostKey } from "../host-key";
import type { SqliteEngine } from "../sqlite";

/** SQLite in the device host, reached over a WebSocket that a worker holds. */
export function openDeviceSqlite(location = "", hostLost?: AbortSignal): Promise<SqliteEngine> {
  const worker = new Worker(new URL("./sqlite-worker.ts", import.meta.url), { type: "module" });
  worker.postMessage(getHostKey());
  return openChannel(worker, location, hostLost);
}
