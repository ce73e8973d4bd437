import { createServerIdentity } from "./certificates";
import { type Peer, type PeerAnswer, type ReceivedRequest, startPeer } from "./peer";
import { drawPaper, type PrinterCondition, PrintUnit } from "./receipt-printer/print-unit";
import { openRawPort } from "./receipt-printer/raw-port";
import { createXmlService, type XmlServiceSwitches } from "./receipt-printer/xml-service";

export interface ReceiptPrinterOptions {
  name?: string;
  rawPort?: number;
  webPort?: number;
  securePort?: number;
}

export interface ReceiptPrinterPeer extends Pick<Peer, "url" | "requests" | "setFaults"> {
  unit: PrintUnit;
  rawPort: number;
  webPort: number;
  securePort: number;
  web: XmlServiceSwitches;
  /** What came in and no printer would have understood. */
  errors: string[];
  close(): Promise<void>;
}

/**
 * A receipt printer with its port for ESC/POS and its web server. While the demo runs, `/-/paper.png` shows the newest
 * piece of paper, `/-/paper/3.png` the third, and a JSON body sent to `/-/condition` opens the cover or ends the paper.
 */
export async function startReceiptPrinter(options: ReceiptPrinterOptions = {}): Promise<ReceiptPrinterPeer> {
  const unit = new PrintUnit(options.name);
  const web: XmlServiceSwitches = { isSpooling: false, allowsPages: true };

  function answerControl({ method, path, body }: ReceivedRequest): PeerAnswer | undefined {
    if (method === "POST" && path === "/-/condition") {
      unit.change(JSON.parse(body.toString()) as Partial<PrinterCondition>);
      return { json: unit.condition };
    }
    const number = /^\/-\/paper(?:\/(\d+))?\.png$/.exec(path);
    const printout = number && unit.printouts.at(number[1] ? Number(number[1]) - 1 : -1);
    return printout ? { headers: { "Content-Type": "image/png" }, body: drawPaper(printout) } : undefined;
  }

  const server = { name: "receipt printer", answer: createXmlService(unit, web), answerControl };
  const raw = await openRawPort(unit, options.rawPort);
  const plain = await startPeer({ ...server, port: options.webPort });
  const secure = await startPeer({ ...server, port: options.securePort, identity: await createServerIdentity() });
  return {
    unit,
    web,
    url: plain.url,
    requests: plain.requests,
    setFaults: plain.setFaults,
    rawPort: raw.port,
    webPort: Number(new URL(plain.url).port),
    securePort: Number(new URL(secure.url).port),
    errors: raw.errors,
    async close() {
      await Promise.all([raw.close(), plain.close(), secure.close()]);
    },
  };
}
