/*
 * Turns print documents sent over HTTP into ESC/POS bytes and runs them on the print unit. A
 * request passes the device check, the reading of the envelope and the translation of each element
 * before the unit executes its first command. The answer is a SOAP envelope with a result code and
 * the unit's status as a number. The same handler also serves the device list, and answers 404
 * elsewhere.
 */
import { setTimeout as sleep } from "node:timers/promises";
import type { Answer, PeerAnswer, ReceivedRequest } from "../peer";
import { readCommand } from "./commands";
import type { PrintUnit } from "./print-unit";

const SERVICE_PATH = "/cgi-bin/epos/service.cgi";
const DEVICE_LIST_PATH = "/epson_eposdevice/getDeviceList.cgi?group=group_all";
const PRINT_NAMESPACE = "http://www.epson-pos.com/schemas/2011/03/epos-print";
const ENVELOPE =
  /^\s*(?:<\?xml[^>]*\?>)?\s*<s:Envelope xmlns:s="http:\/\/schemas\.xmlsoap\.org\/soap\/envelope\/">\s*<s:Body>\s*([\s\S]*?)\s*<\/s:Body>\s*<\/s:Envelope>\s*$/;
const BAND_ROWS = 1000;

interface XmlElement {
  name: string;
  attributes: Record<string, string>;
  text: string;
}

/** Everything that the document orders; undefined when it isn't what the service takes. */
function readDocument(xml: string): XmlElement[] | undefined {
  const body = ENVELOPE.exec(xml)?.[1] ?? "";
  const document = /^<epos-print xmlns="([^"]*)"\s*(?:\/>|>([\s\S]*)<\/epos-print>)$/.exec(body);
  if (document?.[1] !== PRINT_NAMESPACE) return undefined;
  const elements: XmlElement[] = [];
  // Each flat element that matches is collected and replaced by nothing. Text left over, such as a
  // nested or malformed element, therefore shows that the document holds something unreadable.
  const rest = (document[2] ?? "").replace(
    /<(\w+)((?:\s+\w+="[^"<]*")*)\s*(?:\/>|>([^<]*)<\/\1>)/g,
    (_all, name: string, attributes: string, text = "") => {
      const pairs = [...attributes.matchAll(/(\w+)="([^"]*)"/g)].map((match) => [match[1], match[2]]);
      elements.push({ name, attributes: Object.fromEntries(pairs), text });
      return "";
    },
  );
  return rest.trim() ? undefined : elements;
}

/** The same order as ESC/POS bytes; undefined for one that breaks the schema. */
function toEscPos({ name, attributes, text }: XmlElement): Buffer[] | undefined {
  if (name === "command") return /^(?:[0-9a-f]{2})*$/i.test(text) ? [Buffer.from(text, "hex")] : undefined;
  // The third byte is 0x42, above the 0x41 below which the unit refuses to cut.
  if (name === "cut" && attributes.type === "feed") return [Buffer.from("1d564200", "hex")];
  if (name === "pulse" && /^pulse_[1-5]00$/.test(attributes.time ?? "")) {
    return [Buffer.from(attributes.drawer === "drawer_2" ? "1b700119fa" : "1b700019fa", "hex")];
  }
  const { width, height, mode, align } = attributes;
  // A width of 576 gives 72 bytes per row; 570 gives 72 as well, since a started byte counts in
  // full.
  const bytesPerRow = Math.ceil(Number(width) / 8);
  const dots = Buffer.from(text, "base64");
  const isPicture = name === "image" && mode === "mono" && (align === "left" || align === "center");
  // A missing width or height becomes NaN, which equals no length, so such an element is refused
  // here too.
  if (!isPicture || dots.length !== bytesPerRow * Number(height)) return undefined;
  const bands: Buffer[] = [];
  // A picture of 2,500 rows becomes bands of 1,000, 1,000 and 500. A band must stay within the
  // 2,303 rows that the unit's print accepts.
  for (let top = 0; top < Number(height); top += BAND_ROWS) {
    // Eight bytes of head: the row width goes to offset 4 and the row count to offset 6, where the
    // unit's execute reads them.
    const head = Buffer.from("1d76300000000000", "hex");
    head.writeUInt16LE(bytesPerRow, 4);
    head.writeUInt16LE(Math.min(BAND_ROWS, Number(height) - top), 6);
    bands.push(Buffer.concat([head, dots.subarray(top * bytesPerRow, (top + BAND_ROWS) * bytesPerRow)]));
  }
  return bands;
}

function respond(success: boolean, code: string, status: number): PeerAnswer {
  const response = `<response xmlns="${PRINT_NAMESPACE}" success="${success}" code="${code}" status="${status}" battery="0"/>`;
  return {
    headers: { "Content-Type": "text/xml; charset=utf-8" },
    body: `<?xml version="1.0" encoding="utf-8"?><s:Envelope xmlns:s="http://schemas.xmlsoap.org/soap/envelope/"><s:Body>${response}</s:Body></s:Envelope>`,
  };
}

export interface XmlServiceSwitches {
  /** Answers before anything is printed, as with the printer's own spooler switched on. */
  isSpooling: boolean;
  allowsPages: boolean;
}

/** The web server inside the printer: its print service, and the list of its devices, which pages may not read. */
export function createXmlService(unit: PrintUnit, switches: XmlServiceSwitches): Answer {
  async function print({ path, body }: ReceivedRequest): Promise<PeerAnswer | undefined> {
    // The first status byte is the lowest. Online with the drawer shut and enough paper gives
    // 0x14, which is 20.
    const status = () => unit.describeStatus().readUInt32LE();
    if (unit.condition.isSilent) return undefined;
    if (new URLSearchParams(path.split("?")[1]).get("devid") !== "local_printer") {
      return respond(false, "DeviceNotFound", 0);
    }
    // The whole document is translated before anything runs, so one element that can't be
    // translated keeps the others from printing.
    const orders = readDocument(body.toString())?.map(toEscPos);
    if (!orders || orders.includes(undefined)) return respond(false, "SchemaError", status());
    if (unit.isOffline()) {
      return respond(false, unit.condition.isCoverOpen ? "EPTR_COVER_OPEN" : "EPTR_REC_EMPTY", status());
    }
    for (let bytes of orders.flatMap((order) => order ?? [])) {
      // One element may hold several commands in a row. A rest that readCommand can't take as a
      // command ends the job, while the commands before it have been executed.
      while (bytes.length > 0) {
        const command = readCommand(bytes);
        if (!command) return respond(false, "SchemaError", status());
        unit.execute(command);
        bytes = bytes.subarray(command.bytes.length);
      }
    }
    if (switches.isSpooling) return respond(true, "", 0x80000000);
    if (orders.length > 0) await sleep(unit.condition.printMs);
    // Read again after the wait, so a drawer that this document opened shows: 0x10 instead of
    // 0x14, and 0x12 with the added bit.
    return respond(true, "", status() | 2);
  }

  return (request, response) => {
    const [path] = request.path.split("?");
    if (request.path === DEVICE_LIST_PATH && request.method === "GET") {
      response.removeHeader("Access-Control-Allow-Origin");
      const printer = { deviceId: "local_printer", deviceType: "type_printer", modelName: unit.name };
      return {
        json: [
          { deviceId: "local_display", deviceType: "type_display" },
          { ...printer, serial: "X7KB001234" },
        ],
      };
    }
    if (path !== SERVICE_PATH || request.method !== "POST") return { status: 404 };
    // Without this header a browser keeps the answer from a page of another origin, but the order
    // itself is still carried out.
    if (!switches.allowsPages) response.removeHeader("Access-Control-Allow-Origin");
    return print(request);
  };
}
