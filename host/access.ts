import { createHash, randomBytes, timingSafeEqual } from "node:crypto";
import type { IncomingMessage } from "node:http";

/** Every website open on this device can reach the port: only the till's own page gets an answer. */
export interface Access {
  /** An address that lets a browser in; a single-use one for places that other users can read. */
  loginAddress(isSingleUse?: boolean): string;
  /** False for a request that another site sent, or that was sent to another name of this device. */
  isFromHere(request: IncomingMessage): boolean;
  hasSecret(request: IncomingMessage): boolean;
  /** The cookie to set, when the request carries a valid ticket. */
  redeemTicket(ticket: string): string | undefined;
}

const newSecret = () => randomBytes(32).toString("base64url");

function isSame(left: string, right: string): boolean {
  const digest = (text: string) => createHash("sha256").update(text).digest();
  return timingSafeEqual(digest(left), digest(right));
}

export function createAccess(port: number): Access {
  const host = `127.0.0.1:${port}`;
  const origin = `http://${host}`;
  // Cookies are shared by all ports of a host name: without the port in its name, a second till would log out the first.
  const cookieName = `kolvani-${port}`;
  const secret = newSecret();
  const ticket = newSecret();
  const singleUseTickets = new Set<string>();

  return {
    loginAddress(isSingleUse = false) {
      if (!isSingleUse) return `${origin}/?login=${ticket}`;
      const single = newSecret();
      singleUseTickets.add(single);
      return `${origin}/?login=${single}`;
    },
    isFromHere({ headers, httpVersion }) {
      const site = headers["sec-fetch-site"];
      return (
        httpVersion === "1.1" &&
        headers.host === host &&
        (headers.origin === undefined || headers.origin === origin) &&
        (site === undefined || site === "same-origin" || site === "none")
      );
    },
    hasSecret({ headers }) {
      const cookies = (headers.cookie ?? "").split(/;\s*/);
      return cookies.some((cookie) => isSame(cookie, `${cookieName}=${secret}`));
    },
    redeemTicket(given) {
      if (!isSame(given, ticket) && !singleUseTickets.delete(given)) return undefined;
      return `${cookieName}=${secret}; HttpOnly; SameSite=Strict; Path=/`;
    },
  };
}
