import { toNumberOrNull, toText } from "../../base/values";

export interface ZplHostStatus {
  parsed: true;
  paperOut: boolean;
  paused: boolean;
  headOpen: boolean;
  ribbonOut: boolean;
  bufferFull: boolean;
  overTemp: boolean;
  underTemp: boolean;
  formatsInBuffer: number;
  labelLengthDots: number | null;
  online: boolean;
}

export interface ZplHostIdentification {
  productName: string;
  firmware: string;
  /** Dots for each millimetre. */
  dpmm: number | null;
  memory: string;
}

/** The identity is the model, and the serial number as a variable. */
export function buildZplStatusQuery({ includeIdentity = false } = {}): string {
  return includeIdentity ? '~HS\r\n~HI\r\n! U1 getvar "device.unique_id"\r\n' : "~HS\r\n";
}

/** The printer frames each part; some printers leave that out, and then each line is a part. */
export function extractStxEtxFrames(text?: string | null): string[] {
  const answer = toText(text);
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they frame the parts
  const framed = [...answer.matchAll(/\x02([^\x02\x03]+)(?=\x03)/g)].map((match) => match[1]!.trim()).filter(Boolean);
  if (framed.length > 0) return framed;
  // biome-ignore lint/suspicious/noControlCharactersInRegex: what is left of a frame
  const lines = answer.split(/\r?\n/).map((line) => line.replace(/[\x00-\x1f]/g, "").trim());
  return lines.filter(Boolean);
}

function listFields(text?: string | null): string[][] {
  return extractStxEtxFrames(text).map((frame) => frame.split(",").map((field) => field.trim()));
}

const isDigits = (field = "") => /^\d+$/.test(field);

/** Null when the answer holds no status. */
export function parseZplHostStatus(text?: string | null): ZplHostStatus | null {
  const lines = listFields(text);
  const firstAt = lines.findIndex((fields) => fields.length >= 12 && isDigits(fields[0]));
  const first = lines[firstAt];
  if (!first) return null;
  const second = lines.slice(firstAt + 1).find((fields) => fields.length >= 10 && isDigits(fields[0])) ?? [];
  const flags = {
    paperOut: first[1] === "1",
    paused: first[2] === "1",
    headOpen: second[2] === "1",
    ribbonOut: second[3] === "1",
    bufferFull: first[5] === "1",
    overTemp: first[11] === "1",
  };
  const labelLength = Number(first[3]);
  return {
    parsed: true,
    ...flags,
    underTemp: first[10] === "1",
    formatsInBuffer: Number(first[4]) || 0,
    labelLengthDots: Number.isNaN(labelLength) ? null : labelLength,
    online: !Object.values(flags).includes(true),
  };
}

export function parseZplHostIdentification(text?: string | null): ZplHostIdentification | null {
  const found = listFields(text).find(
    (fields) => fields.length >= 4 && fields.length <= 6 && /[a-z]/i.test(fields[0] ?? ""),
  );
  if (!found) return null;
  const [productName = "", firmware = "", dpmm = "", memory = ""] = found;
  return { productName, firmware, dpmm: toNumberOrNull(dpmm || 0), memory };
}

/** Empty when the printer doesn't know the variable, or only repeats the question. */
export function parseSgdQuotedValue(text?: string | null): string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: a value doesn't reach over a frame
  const value = [...toText(text).matchAll(/"([^"\x02\x03\r\n]*)"/g)].at(-1)?.[1]?.trim() ?? "";
  return value === "?" || value.toLowerCase() === "device.unique_id" ? "" : value;
}

export interface TestLabelFields {
  name?: string;
  transport?: string;
  target?: string;
}

/** Both characters begin commands, also within a text. */
const withoutCommands = (text: string) => text.replace(/[\^~]/g, "");

export function buildZplTestLabel({ name, transport, target = "" }: TestLabelFields, now = new Date()): string {
  const title = `${withoutCommands(name || "ZPL Printer")} (${(transport || "ble").toUpperCase()})`;
  const place = withoutCommands(target);
  return [
    // Names have umlauts: the text is UTF-8.
    "^XA^CI28",
    "^PW400",
    "^LL220",
    "^FO20,20^GB360,180,2^FS",
    "^FO35,38^A0N,30,30^FDKolvani Label Proxy^FS",
    `^FO35,78^A0N,24,24^FD${title}^FS`,
    ...(place ? [`^FO35,112^A0N,20,20^FD${place}^FS`] : []),
    `^FO35,146^A0N,18,18^FD${now.toISOString().slice(0, 19).replace("T", " ")}^FS`,
    "^XZ",
  ].join("\r\n");
}
