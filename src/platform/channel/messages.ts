/** Between page and worker. The request travels in the message that wakes the worker, so its size has no limit. */
export interface RequestMessage {
  id: number;
  request: Uint8Array<ArrayBuffer>;
  /** Where a waiting page reads the reply; without it the reply comes as a message. */
  sharedReply?: SharedArrayBuffer;
  isRollback: boolean;
}

export interface ReplyMessage {
  /** 0: the worker's first message, which tells whether the database can be used. */
  id: number;
  reply: Uint8Array<ArrayBuffer>;
}

export const READY_ID = 0;
