/*
 * Exchanges a six-digit code for the token with which the till is known to the sync server. The
 * input is checked first, then a single GET request is sent, and its answer is either read for the
 * token or turned into a translated error. The two validity checks are exported for use by others.
 */
import { isWholePem, repairPem } from "../base/pem";
import { errorMessage, toRecord, toText } from "../base/values";
import { t } from "../i18n";
import { type HttpsJsonResult, httpsGetJson } from "./https";
import { buildBaseUrl, readRefusal } from "./server-api";

const DEFAULT_CLIENT_NAME = "Kolvani";

export interface PairingRequest {
  synchost: string;
  syncport: string;
  syncpin: string;
  synccert?: string;
  /** Under which the server lists the till. */
  name?: string;
}

/** The answer to the right code. */
export interface SyncPairingResponse {
  authToken: string;
  mandantId?: string | number | null;
}

export function isValidSyncPin(text: string | null | undefined): boolean {
  return /^[0-9]{6}$/.test(text ?? "");
}

/** None is fine: then the system's own authorities decide. */
export function isAcceptableCertificate(text: string): boolean {
  return text.trim() === "" || (text.includes("-----BEGIN CERTIFICATE-----") && isWholePem(text));
}

/** Exchanges the code that the server shows for a token. Failures have a message for the user. */
export async function pairWithSyncServer(
  request: PairingRequest,
): Promise<{ authToken: string; client: SyncPairingResponse }> {
  const { syncpin, synccert = "" } = request;
  const [host, port] = [request.synchost.trim(), request.syncport.trim()];
  // The checks run before any request, and the first that fails decides the message. Past the
  // third, the code is six plain digits and can go into the query unescaped; the name can't.
  if (!host) throw new Error(t("sync.hostRequired"));
  if (!port) throw new Error(t("sync.portRequired"));
  if (!isValidSyncPin(syncpin)) throw new Error(t("sync.pinMustBe6Digits"));
  if (!isAcceptableCertificate(synccert)) throw new Error(t("sync.certificateMustBePem"));
  const name = request.name?.trim() || DEFAULT_CLIENT_NAME;
  const query = `authCode=${syncpin}&name=${encodeURIComponent(name)}`;
  const result = await httpsGetJson(`${buildBaseUrl(host, port)}/api/v1/client?${query}`, repairPem(synccert)).catch(
    (error) => {
      // The cause alone is in English and tells a shopkeeper little.
      const cause = errorMessage(error);
      // The choice hangs on how the error text begins, so a change to that wording in the HTTPS
      // code would turn certificate trouble into "could not reach".
      const key = cause.startsWith("TLS handshake") ? "sync.certificateRefused" : "sync.couldNotReach";
      throw new Error(`${t(key, { host, port })}\n${cause}`);
    },
  );
  if (!result.ok) throw describeRefusal(result);
  const client = toRecord(result.body) as unknown as SyncPairingResponse;
  const authToken = toText(client.authToken);
  if (!authToken) throw new Error(t("sync.pairingResponseMissingToken"));
  return { authToken, client };
}

function describeRefusal({ status, body }: HttpsJsonResult): Error {
  const text = readRefusal(body) || t("sync.pairingFailedHttp", { status });
  // Status and body stay on the error for callers that need more than its message.
  return Object.assign(new Error(formatPairingError(text)), { status, body });
}

function formatPairingError(given: string): string {
  const text = given.trim();
  if (!text) return t("sync.pairingFailed");
  // Text that doesn't speak of the code, such as "Wartung", is shown as it came.
  // "AUTHENTIFIZIERUNGSCODE ist Falsch" becomes the wrong-or-expired message, and "No such auth
  // code" the one for no match.
  if (!/authentifizierungscode|auth ?code/i.test(text)) return text;
  return t(/falsch|wrong|invalid/i.test(text) ? "sync.pinWrongOrExpired" : "sync.noMatchingPin");
}
