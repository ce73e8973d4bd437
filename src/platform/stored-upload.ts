import type { HttpsRequest, HttpsResponse } from "./https";

/** A body that lies in a database in pieces. */
export interface StoredBody {
  database: string;
  /** Reads one piece: its only parameter is one of `ids`, its only column the bytes. */
  sql: string;
  /** In the order in which the pieces follow each other. */
  ids: readonly number[];
  byteLength: number;
}

/** Sends what is too large to pass through the page. */
export interface StoredUploadModule {
  send(request: HttpsRequest, body: StoredBody): Promise<Omit<HttpsResponse, "text">>;
  /** On the disk that holds the databases. */
  measureFreeBytes(): Promise<number>;
}
