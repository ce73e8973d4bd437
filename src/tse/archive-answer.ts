import { isRecord, type JsonRecord, parseJson, toNumberOrNull, toText } from "../base/values";

const QUOTE = 0x22;
const BACKSLASH = 0x5c;
/** Shorter texts are left to the JSON parser. */
const LONG_TEXT_BYTES = 1_000;
const TEXT_KEY = "$text";
/** Of an answer that holds the whole archive as one text. */
const ARCHIVE_MEMBERS = ["tarBase64", "tar", "exportData", "data"];

const decoder = new TextDecoder();

export interface ArchiveAnswer {
  tarExportSize: number;
  /** Base64, each with padding of its own. */
  texts: Uint8Array[];
}

/** The cloud TSE's answer. Its texts stay where they are in `json`: as strings they would fill the memory twice more. */
export function readArchiveAnswer(json: Uint8Array): ArchiveAnswer {
  const { skeleton, longTexts } = cutLongTexts(json);
  const revive = (value: unknown) =>
    isRecord(value) && TEXT_KEY in value ? longTexts[Number(value[TEXT_KEY])] : value;
  const body = revive(parseJson(skeleton));
  const answer: JsonRecord = isRecord(body) && !(body instanceof Uint8Array) ? body : {};
  const toBytes = (value: unknown) => {
    const found = revive(value);
    return found instanceof Uint8Array ? found : new TextEncoder().encode(toText(found));
  };
  const isFilled = (text: Uint8Array) => text.length > 0;
  const listed = Array.isArray(answer.chunks) ? answer.chunks.map(toBytes).filter(isFilled) : [];
  const single =
    typeof body === "string" || body instanceof Uint8Array ? [body] : ARCHIVE_MEMBERS.map((name) => answer[name]);
  return {
    tarExportSize: toNumberOrNull(answer.tarExportSize) ?? 0,
    texts: listed.length ? listed : single.map(toBytes).filter(isFilled).slice(0, 1),
  };
}

/** The JSON text with a reference in place of each long text. */
function cutLongTexts(json: Uint8Array): { skeleton: string; longTexts: Uint8Array[] } {
  const longTexts: Uint8Array[] = [];
  let skeleton = "";
  let keptFrom = 0;
  let opening = json.indexOf(QUOTE);
  while (opening >= 0) {
    const closing = findClosingQuote(json, opening);
    if (closing < 0) break;
    if (closing - opening > LONG_TEXT_BYTES) {
      const reference = JSON.stringify({ [TEXT_KEY]: longTexts.length });
      skeleton += decoder.decode(json.subarray(keptFrom, opening)) + reference;
      longTexts.push(unquote(json.subarray(opening, closing + 1)));
      keptFrom = closing + 1;
    }
    opening = json.indexOf(QUOTE, closing + 1);
  }
  return { skeleton: skeleton + decoder.decode(json.subarray(keptFrom)), longTexts };
}

function findClosingQuote(json: Uint8Array, opening: number): number {
  for (let quote = json.indexOf(QUOTE, opening + 1); quote >= 0; quote = json.indexOf(QUOTE, quote + 1)) {
    let first = quote;
    while (json[first - 1] === BACKSLASH) first--;
    if ((quote - first) % 2 === 0) return quote;
  }
  return -1;
}

/** Some writers put a backslash before each slash. */
function unquote(quoted: Uint8Array): Uint8Array {
  if (!quoted.includes(BACKSLASH)) return quoted.subarray(1, -1);
  return new TextEncoder().encode(toText(parseJson(decoder.decode(quoted))));
}
