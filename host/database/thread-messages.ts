export interface ThreadData {
  dataFolder: string;
}

/**
 * "enter" is answered with whether this host may use the folder; "leave" undoes an open transaction and closes the
 * file; "end" does the same and ends the thread.
 */
export type ThreadRequest =
  { action: "enter" | "leave" | "end"; page: number } | { action: "answer"; page: number; request: Uint8Array };

export interface ThreadReply {
  page: number;
  reply: Uint8Array;
}
