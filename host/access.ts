import { createHash, randomBytes, randomInt, timingSafeEqual } from "node:crypto";
import { once } from "node:events";
import type { IncomingMessage } from "node:http";
import { type AddressInfo, connect, createServer, type Socket } from "node:net";
import { HOST_KEY_HEADER } from "../src/platform/host-key";

/**
 * Every website open on this device can reach the port, and so can every other user of the device. The page's own files
 * hold no secret and go to any browser window; all the rest only to who knows the key.
 */
export interface Access {
  /** Lets a browser in. Every user can read command lines: it must never stand on one. */
  address: string;
  /** False for a request that another site sent, or that was sent to another name of this device. */
  isFromHere(request: IncomingMessage): boolean;
  hasKey(request: IncomingMessage): boolean;
}

/** The loopback address that every device has, and some, as macOS, have no other. */
export const COMMON_ADDRESS = "127.0.0.1";

/** A firewall that drops what it forbids lets a connection hang. */
const TRIAL_LIMIT_MS = 1_000;
/** The first one may have failed for the machine's slowness alone. */
const TRIAL_COUNT = 2;

/** Listening is no proof: a firewall may let nothing through but the common address. */
async function isReachable(address: string): Promise<boolean> {
  const server = createServer((socket) => socket.destroy());
  let client: Socket | undefined;
  try {
    await once(server.listen(0, address), "listening");
    client = connect((server.address() as AddressInfo).port, address);
    await once(client, "connect", { signal: AbortSignal.timeout(TRIAL_LIMIT_MS) });
    return true;
  } catch {
    return false;
  } finally {
    client?.destroy();
    server.close();
  }
}

/**
 * After a crash, any user of the device can take the port, and with it what the browser keeps for that address: pages
 * left open, cached scripts, storage. So each start gets an address that none had before.
 */
export async function drawAddress(): Promise<string> {
  for (let trial = 0; trial < TRIAL_COUNT; trial++) {
    const address = `127.${randomInt(1, 255)}.${randomInt(256)}.${randomInt(1, 255)}`;
    if (await isReachable(address)) return address;
  }
  return COMMON_ADDRESS;
}

export const createHostKey = () => randomBytes(32).toString("base64url");

function isSame(left: string, right: string): boolean {
  const digest = (text: string) => createHash("sha256").update(text).digest();
  return timingSafeEqual(digest(left), digest(right));
}

export function createAccess({ address, port }: AddressInfo, key: string): Access {
  const host = `${address}:${port}`;
  const origin = `http://${host}`;

  return {
    address: `${origin}/?login=${key}`,
    isFromHere({ headers, httpVersion }) {
      const site = headers["sec-fetch-site"];
      // The file that opens the till's window leads here from elsewhere, as a link may: that shows the page, and no more.
      const isWindow = headers["sec-fetch-mode"] === "navigate" && headers["sec-fetch-dest"] === "document";
      return (
        httpVersion === "1.1" &&
        headers.host === host &&
        (headers.origin === undefined || headers.origin === origin) &&
        (site === undefined || site === "same-origin" || site === "none" || isWindow)
      );
    },
    /** Browsers let a page add a header of its own to a request, but to a WebSocket only the name of a protocol. */
    hasKey({ headers }) {
      const given = headers[HOST_KEY_HEADER] ?? headers["sec-websocket-protocol"];
      return typeof given === "string" && isSame(given, key);
    },
  };
}
