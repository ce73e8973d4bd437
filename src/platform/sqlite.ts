/** The one SQLite interface of the app: device build, browser build and unit tests all answer it synchronously. */

export type SqlValue = string | number | bigint | null | Uint8Array;
export type SqlRow = Record<string, SqlValue>;

export interface QueryRows {
  _array: SqlRow[];
  length: number;
  item(index: number): SqlRow | undefined;
}

export interface QueryResult {
  rows: QueryRows;
  insertId?: number;
  rowsAffected: number;
}

export interface SqlCommand {
  sql: string;
  params?: readonly SqlValue[];
}

export interface DatabaseConnection {
  execute(sql: string, params?: readonly SqlValue[]): QueryResult;
  /** Without holding up the page. Whatever is asked for afterwards sees its result. */
  executeAsync(sql: string, params?: readonly SqlValue[]): Promise<QueryResult>;
  /** Runs all commands in one transaction and one round trip: all of them or none. */
  executeBatch(commands: readonly SqlCommand[]): QueryResult[];
  /** The same without holding up the page. */
  executeBatchAsync(commands: readonly SqlCommand[]): Promise<QueryResult[]>;
  close(): void;
}

export interface SqliteEngine {
  open(name: string): DatabaseConnection;
  /** Where the files lie, for people; empty: in the browser. */
  location: string;
  /** Keeps a dated copy of all that is stored. Answers where the copy lies. Open connections stay usable. */
  copyFile(name: string): Promise<string>;
  /** Renames the file, damaged or not: the next statement finds an empty database. Answers what it is called now. */
  setFileAside(name: string): Promise<string>;
  /** Exchanges the file for the one that was made ready. Answers where the former one lies. */
  replaceFile(name: string): Promise<string>;
  /** Some megabytes beside the databases that nothing else can take. One that is there already stays. */
  makeReserve(): void;
  /** One part of it at each call, whose room is free as soon as this returns. */
  giveUpReserve(): void;
}
