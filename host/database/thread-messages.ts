export interface ThreadData {
  dataFolder: string;
}

/** "leave" undoes an open transaction and closes the file; "end" does the same and ends the thread. */
export type ThreadRequest =
  { action: "answer"; page: number; request: Uint8Array } | { action: "leave" } | { action: "end" };

export interface ThreadReply {
  page: number;
  reply: Uint8Array;
}
