/*
 * Trades a till's register id and PIN for a bearer token and keeps later requests supplied with a
 * valid one. A request goes out through tseRequest with the caller's token; a 401 leads through
 * reauthTse and bindAgain to pairWithTseServer, and the request is sent a second time with what
 * comes back. pairWithTseServer itself stores nothing, so whoever calls it directly must save the
 * token. The module variable pendingReauth is the one piece of shared state and lets simultaneous
 * 401 answers wait for the same binding.
 */
import { utf8ToBase64 } from "../../base/bytes";
import { errorMessage, toRecord, toText } from "../../base/values";
import { t } from "../../i18n";
import { getTseSettings, saveTseSettings, type TseSettings } from "../../storage/settings/tse";
import { type HttpResult, httpJson, type JsonRequest, tseBaseUrl } from "./cloud-http";

export interface CloudConnection {
  serverHost: string;
  serverPort: string;
  authToken: string;
}

export interface BindRequest {
  serverHost: string;
  serverPort: string;
  bindPin: string;
  cashRegisterId: string;
}

export interface BindResult {
  authToken: string;
  tokenType: string;
}

const NOT_BOUND = "Not bound to TSE.";

export function isValidTseBindPin(pin: string | null | undefined): boolean {
  return Boolean(pin?.trim());
}

export function isTseUnauthorized(result: HttpResult): boolean {
  return result.status === 401;
}

export async function pairWithTseServer(request: BindRequest): Promise<BindResult> {
  const { serverHost, serverPort, bindPin, cashRegisterId } = request;
  if (!isValidTseBindPin(bindPin)) throw new Error(t("tse.pairErrors.pinRequired"));
  if (!cashRegisterId.trim()) throw new Error(t("tse.pairErrors.cashRegisterRequired"));
  if (!serverHost.trim()) throw new Error(t("tse.pairErrors.hostRequired"));
  if (!serverPort.trim()) throw new Error(t("tse.pairErrors.portRequired"));
  const base = tseBaseUrl(serverHost, serverPort);
  // httpJson rejects only when the transport fails, so the catch below deals with an unreachable
  // server, while a refusal arrives as an ordinary result and is handled further down.
  const result = await httpJson(`${base}/oauth/token`, {
    method: "POST",
    headers: {
      "Content-Type": "application/x-www-form-urlencoded",
      Authorization: `Basic ${utf8ToBase64(`${cashRegisterId.trim()}:${bindPin.trim()}`)}`,
    },
    body: "grant_type=client_credentials",
  }).catch((error) => {
    throw new Error(errorMessage(error, t("tse.pairErrors.couldNotReach", { base })));
  });
  const answer = toRecord(result.body);
  if (!result.ok) {
    // Empty members are passed over: an answer that holds only error "invalid_client" gives that
    // as the reason, and one that holds none of the three falls back to a text with the HTTP
    // status.
    const reason = [answer.error_description, answer.message, answer.error].map(toText).find(Boolean);
    const failure = reason ?? t("tse.pairErrors.bindFailedHttp", { status: result.status });
    const message = isTseUnauthorized(result) ? `${t("tse.pairErrors.refused")}\n${failure}` : failure;
    // Status and body travel on the error, so that a catcher can tell the cases apart without
    // reading the translated text.
    throw Object.assign(new Error(message), { status: result.status, body: result.body });
  }
  // A 2xx answer may still hold no token, such as a web page that httpJson has wrapped as a
  // message; that counts as a failed binding.
  const authToken = toText(answer.access_token);
  if (!authToken) throw new Error(t("tse.pairErrors.missingAccessToken"));
  return { authToken, tokenType: toText(answer.token_type) || "Bearer" };
}

let pendingReauth: Promise<string> | null = null;

/** Forgets the pending binding; it goes on, but the next caller starts one of its own. */
export function resetTseReauthState(): void {
  pendingReauth = null;
}

/** Binds again with the stored credentials. All who ask while it runs share the one binding. */
export function reauthTse(): Promise<string> {
  if (pendingReauth) return pendingReauth;
  const reauth: Promise<string> = bindAgain().finally(() => {
    // After a reset a newer binding may occupy the variable; the older one must not clear it when
    // it ends.
    if (pendingReauth === reauth) pendingReauth = null;
  });
  // No await lies between the check at the top and this assignment, so two callers can't both
  // start a binding.
  pendingReauth = reauth;
  return reauth;
}

/**
 * Trims the stored values, so that spaces alone neither reach the server nor make two readings of
 * the same binding differ.
 */
function readBinding(settings: TseSettings): BindRequest {
  return {
    serverHost: settings.serverHost.trim(),
    serverPort: settings.serverPort.trim(),
    bindPin: settings.bindPin.trim(),
    cashRegisterId: settings.cashRegisterId.trim(),
  };
}

async function bindAgain(): Promise<string> {
  const settings = getTseSettings();
  const binding = readBinding(settings);
  if (!binding.bindPin || !binding.cashRegisterId) throw new Error(t("tse.pairErrors.reauthCredentialsMissing"));
  console.log("[TSE] Bearer token expired — re-authenticating…");
  const { authToken } = await pairWithTseServer(binding);
  // The user may have unbound the till or bound it elsewhere meanwhile; the late token must not undo that.
  const current = getTseSettings();
  // Comparing the JSON texts works because readBinding writes its members in the same order each
  // time. The token isn't among them and is compared separately.
  const isCurrent = JSON.stringify(readBinding(current)) === JSON.stringify(binding);
  if (!isCurrent || current.authToken !== settings.authToken) throw new Error(NOT_BOUND);
  saveTseSettings({ ...binding, authToken });
  console.log("[TSE] Re-authentication succeeded.");
  return authToken;
}

/** The new token belongs to the stored server alone and must not reach one that the till has left. */
function isStoredServer({ serverHost, serverPort }: CloudConnection): boolean {
  const stored = getTseSettings();
  return stored.serverHost.trim() === serverHost.trim() && stored.serverPort.trim() === serverPort.trim();
}

/** Sends a request with the till's token; a refused token leads to one new binding and one repetition. */
export async function tseRequest(connection: CloudConnection, path: string, request: JsonRequest): Promise<HttpResult> {
  const token = connection.authToken.trim();
  if (!token) throw new Error(NOT_BOUND);
  const url = `${tseBaseUrl(connection.serverHost, connection.serverPort)}${path}`;
  const send = (bearer: string) =>
    httpJson(url, { ...request, headers: { ...request.headers, Authorization: `Bearer ${bearer}` } });
  const result = await send(token);
  // A 401 from a server other than the stored one goes back to the caller as it is.
  if (!isTseUnauthorized(result) || !isStoredServer(connection)) return result;
  // The second answer is returned whatever it says, so a repeated 401 can't start a loop.
  return send(await reauthTse());
}
