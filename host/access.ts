import { createHash, randomBytes, timingSafeEqual } from "node:crypto";
import type { IncomingMessage } from "node:http";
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

export const createHostKey = () => randomBytes(32).toString("base64url");

function isSame(left: string, right: string): boolean {
  const digest = (text: string) => createHash("sha256").update(text).digest();
  return timingSafeEqual(digest(left), digest(right));
}

export function createAccess(port: number, key: string): Access {
  const host = `127.0.0.1:${port}`;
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
