/** What a receipt printer says, asked and unasked, in one stream. */

export type EscPosAnswer =
  /** One byte in answer to a question that the printer hears even while it is stopped. */
  | { kind: "realtime"; bits: number }
  /** The automatic status, as the word that `readStatusWord` reads. */
  | { kind: "status"; word: number }
  | { kind: "text"; text: string }
  /** Everything sent before the question with this id is printed. */
  | { kind: "fence"; id: string }
  /** Everything sent before the question is processed. */
  | { kind: "processed" };

const STATUS_BYTES = 4;
const TEXT_STARTS: Record<number, "text" | "fence"> = { 95: "text", 55: "fence" };

/** Answers carry no length: the first byte tells which one it is. */
export function createAnswerReader(onAnswer: (answer: EscPosAnswer) => void): (chunk: Buffer) => void {
  let bytes: Buffer = Buffer.alloc(0);

  /** The length of the answer at the beginning; 0 while it is incomplete. */
  function readFirst(): number {
    const first = bytes[0]!;
    if ((first & 0x93) === 0x10) {
      if (bytes.length < STATUS_BYTES) return 0;
      onAnswer({ kind: "status", word: bytes.readUIntLE(0, 3) });
      return STATUS_BYTES;
    }
    const kind = TEXT_STARTS[first];
    if (kind) {
      const end = bytes.indexOf(0);
      if (end < 0) return 0;
      const text = bytes.toString("latin1", 1, end);
      // The id follows a quotation mark.
      onAnswer(kind === "text" ? { kind, text } : { kind, id: text.slice(1) });
      return end + 1;
    }
    if ((first & 0x93) === 0x12) onAnswer({ kind: "realtime", bits: first });
    else if ((first & 0x90) === 0) onAnswer({ kind: "processed" });
    return 1;
  }

  return (chunk) => {
    bytes = Buffer.concat([bytes, chunk]);
    while (bytes.length > 0) {
      const length = readFirst();
      if (length === 0) return;
      bytes = bytes.subarray(length);
    }
  };
}
