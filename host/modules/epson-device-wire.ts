/**
 * Messages of the device service in Epson printers (TCP, port 8009), for both ends. Framing by NUL bytes, the order of
 * the session and the escaped JSON follow the documents for sister interfaces; none of it has been tried on a printer yet.
 */

export const TSE_DEVICE_ID = "local_TSE";
export const MAX_REQUEST_BYTES = 64 * 1024;
/** The printer accepts no shorter and no longer limits. */
export const MIN_TIMEOUT_MS = 100;
export const MAX_TIMEOUT_MS = 120_000;
const MAX_MESSAGE_BYTES = 16 * 1024 * 1024;

const ESCAPES: Record<string, string> = { "&": "&amp;", "<": "&lt;", ">": "&gt;", '"': "&quot;" };
const NAMED_ENTITIES: Record<string, string> = { amp: "&", lt: "<", gt: ">", quot: '"', apos: "'" };

function escapeText(text: string): string {
  return text.replace(/[&<>"]/g, (character) => ESCAPES[character] ?? character);
}

function unescapeText(text: string): string {
  return text.replace(/&(?:#x([0-9a-f]+)|#(\d+)|(\w+));/gi, (entity, hex?: string, decimal?: string, name?: string) => {
    if (name) return NAMED_ENTITIES[name] ?? entity;
    const code = hex ? Number.parseInt(hex, 16) : Number(decimal);
    return code <= 0x10ffff ? String.fromCodePoint(code) : entity;
  });
}

type Fields = { [name: string]: string | number | Fields };

function writeElement(name: string, content: string | number | Fields): string {
  const inner =
    typeof content === "object"
      ? Object.entries(content)
          .map(([child, value]) => writeElement(child, value))
          .join("")
      : escapeText(String(content));
  return `<${name}>${inner}</${name}>`;
}

export function writeMessage(name: string, fields: Fields): Buffer {
  return Buffer.from(`${writeElement(name, fields)}\0`, "utf8");
}

export interface DeviceMessage {
  name: string;
  /** Undefined when the message has no such element, wherever it might stand. */
  field(name: string): string | undefined;
}

function readMessage(xml: string): DeviceMessage {
  return {
    name: /^<([\w-]+)/.exec(xml)?.[1] ?? "",
    field(name) {
      const tag = new RegExp(`<${name}(?=[\\s/>])`).exec(xml);
      const tagEnd = tag ? xml.indexOf(">", tag.index) : -1;
      if (tagEnd < 0) return undefined;
      if (xml[tagEnd - 1] === "/") return "";
      // Sought once: a pattern for the whole element would try each opening tag anew, for minutes where none is closed.
      const end = xml.indexOf(`</${name}>`, tagEnd);
      return end < 0 ? undefined : unescapeText(xml.slice(tagEnd + 1, end));
    },
  };
}

/** Collects what TCP delivers in any pieces; decoding waits for whole messages, so that no character is torn. */
export function createMessageReader(onMessage: (message: DeviceMessage) => void): (chunk: Buffer) => void {
  let pieces: Buffer[] = [];
  let byteCount = 0;
  return (chunk) => {
    let start = 0;
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
      const xml = Buffer.concat([...pieces, chunk.subarray(start, end)])
        .toString("utf8")
        .trim();
      pieces = [];
      byteCount = 0;
      start = end + 1;
      if (xml) onMessage(readMessage(xml));
    }
    pieces.push(chunk.subarray(start));
    byteCount += chunk.length - start;
    if (byteCount > MAX_MESSAGE_BYTES) throw new Error("A message of the printer is too long");
  };
}

export const deviceRequests = {
  open: () =>
    writeMessage("open_device", { device_id: TSE_DEVICE_ID, data: { type: "type_storage", buffer: "false" } }),
  close: () => writeMessage("close_device", { device_id: TSE_DEVICE_ID }),
  disconnect: (clientId: string) => writeMessage("disconnect", { data: { client_id: clientId } }),
  operate: (sequence: number, timeoutMs: number, requestdata: string) =>
    writeMessage("device_data", {
      sequence,
      device_id: TSE_DEVICE_ID,
      data: { type: "operate", timeout: timeoutMs, requestdata },
    }),
};
