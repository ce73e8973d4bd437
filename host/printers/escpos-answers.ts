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
/** Names have up to 80 characters. What goes on for longer is none, and the next answer begins somewhere in it. */
const MAX_TEXT_BYTES = 200;
const TEXT_STARTS: Record<number, "text" | "fence"> = { 95: "text", 55: "fence" };

/** Answers carry no length: the first byte tells which one it is. */
export function createAnswerReader(onAnswer: (answer: EscPosAnswer) => void): (chunk: Buffer) => void {
  let rest: Buffer = Buffer.alloc(0);

  /** The length of the answer that begins there; 0 while it is incomplete. */
  function readAnswer(bytes: Buffer, start: number): number {
    const first = bytes[start]!;
    if ((first & 0x93) === 0x10) {
      if (bytes.length - start < STATUS_BYTES) return 0;
      onAnswer({ kind: "status", word: bytes.readUIntLE(start, 3) });
      return STATUS_BYTES;
    }
    const kind = TEXT_STARTS[first];
    if (kind) {
      const length = bytes.subarray(start, start + MAX_TEXT_BYTES).indexOf(0);
      if (length < 0) return bytes.length - start < MAX_TEXT_BYTES ? 0 : 1;
      const text = bytes.toString("latin1", start + 1, start + length);
      // The id follows a quotation mark.
      onAnswer(kind === "text" ? { kind, text } : { kind, id: text.slice(1) });
      return length + 1;
    }
    if ((first & 0x93) === 0x12) onAnswer({ kind: "realtime", bits: first });
    else if ((first & 0x90) === 0) onAnswer({ kind: "processed" });
    return 1;
  }

  return (chunk) => {
    const bytes = Buffer.concat([rest, chunk]);
    let start = 0;
    for (let length = 1; length > 0 && start < bytes.length; start += length) length = readAnswer(bytes, start);
    rest = bytes.subarray(start);
  };
}
