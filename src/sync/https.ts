import type { HttpsError } from "../platform/https";
import { getPlatform } from "../platform/platform";

/** Identifies the till to every server of the maker. */
export const SYNC_SYSTEM_HEADER = { system: "KOLVANI" };
export const SYNC_REQUEST_TIMEOUT_MS = 20_000;

export interface HttpsJsonResult {
  ok: boolean;
  status: number;
  /** Null when empty; text that is no JSON comes as `{ Message }`. */
  body: unknown;
}

/** Fails only without an answer; an answer of any status is a result. */
export async function httpsPostJson(
  url: string,
  body: unknown,
  certificate = "",
  token = "",
): Promise<HttpsJsonResult> {
  try {
    const response = await getPlatform().https.request({
      url,
      method: "POST",
      headers: {
        Accept: "application/json",
        "Content-Type": "application/json",
        ...SYNC_SYSTEM_HEADER,
        ...(token.trim() && { Authorization: `Bearer ${token.trim()}` }),
      },
      body: JSON.stringify(body ?? undefined),
      caCertificate: certificate || undefined,
      timeoutMs: SYNC_REQUEST_TIMEOUT_MS,
    });
    const { status } = response;
    return { ok: status >= 200 && status < 300, status, body: parseBody(response.text()) };
  } catch (error) {
    const { code, message } = error as HttpsError;
    throw new Error(
      code === "tls" ? `TLS handshake failed. (${message})` : `Network error talking to sync server: ${message}`,
    );
  }
}

function parseBody(text: string): unknown {
  if (text === "") return null;
  try {
    return JSON.parse(text);
  } catch {
    return { Message: text };
  }
}
