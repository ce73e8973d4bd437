import sqlite3InitModule from "@sqlite.org/sqlite-wasm";
import { installPlatform } from "../../src/platform/platform";
import type { DatabaseConnection, QueryResult, SqlRow, SqlValue } from "../../src/platform/sqlite";

/** Settings in memory, gone with the page. */
export async function installGalleryPlatform(): Promise<void> {
  const sqlite = await sqlite3InitModule();
  const open = (): DatabaseConnection => {
    const database = new sqlite.oo1.DB(":memory:");
    const execute = (sql: string, params: readonly SqlValue[] = []): QueryResult => {
      const rows = database.exec({
        sql,
        bind: params.length ? [...params] : undefined,
        rowMode: "object",
        returnValue: "resultRows",
      }) as unknown as SqlRow[];
      return {
        rows: { _array: rows, length: rows.length, item: (index) => rows[index] },
        rowsAffected: Number(database.changes()),
      };
    };
    const executeBatch: DatabaseConnection["executeBatch"] = (commands) =>
      database.transaction(() => commands.map(({ sql, params }) => execute(sql, params)));
    return {
      execute,
      executeAsync: async (sql, params) => execute(sql, params),
      executeBatch,
      executeBatchAsync: async (commands) => executeBatch(commands),
      close: () => database.close(),
    };
  };
  const refuse = () => Promise.reject(new Error("No network in the gallery"));
  installPlatform({
    sqlite: { open, location: "", copyFile: refuse, setFileAside: refuse, replaceFile: refuse },
    https: { request: refuse, stream: refuse },
    modules: {},
  });
}
