/*
 * Logs in to an Epson TSE and runs the functions that need a login. A login hashes a fresh
 * challenge with a secret key; logIn tries the candidate keys in turn, and logInWithPin adds the
 * memory of refused PINs. Admin sessions, host sessions and the setting of the clock are built on
 * these. Locks are taken from the outside in: admin session, login function, single challenge.
 * Taking them the other way round could leave two calls waiting for each other.
 */
import { computeEpsonAuthHash } from "../../base/bytes";
import { runExclusively } from "../../base/run-exclusively";
import { type JsonRecord, toRecord, toText } from "../../base/values";
import { getDeployment } from "../../platform/deployment";
import { type EpsonEndpoint, EpsonTseError, endpointKey, epsonOperate } from "./epson-requests";
import { afterSelfTest, epsonRunSelfTest, needsSelfTest } from "./epson-self-test";
import { assertPinNotRefused, forgetRefusedPin, isPinRefused, noteRefusedPin } from "./refused-pins";

const ADMINISTRATOR = "Administrator";
/**
 * SetUp gets 30 seconds, three times the default for other functions.
 */
const SET_UP_TIMEOUT_MS = 30_000;

/** The key with which a login last succeeded, by endpoint. */
const secretKeyCache = new Map<string, string>();

export interface TimeAdminLogin {
  clientId: string;
  timeAdminPin: string;
  secretKey: string;
  /** Nobody waits for the answer: a PIN that the TSE has refused is not tried again. */
  isAutomatic?: boolean;
}

/**
 * A key of blanks counts as none and gives way to that of the deployment.
 */
export function resolveSecretKey(secretKey?: string): string {
  return secretKey?.trim() || getDeployment().epsonTseSecretKey.trim();
}

export function getCachedEpsonSecretKey(endpoint: EpsonEndpoint): string | undefined {
  return secretKeyCache.get(endpointKey(endpoint));
}

export function clearCachedEpsonSecretKeys(): void {
  secretKeyCache.clear();
}

/**
 * Lists the keys to try, without blanks and duplicates. With B cached, A given, D as the default
 * and B as the fallback the order is B, A, D; with tryDefaultFirst it is B, D, A. The cached key
 * stays first either way.
 */
export function buildSecretKeyCandidates(endpoint: EpsonEndpoint, secretKey = "", tryDefaultFirst = false): string[] {
  const { epsonTseSecretKey, epsonTseFallbackSecretKey } = getDeployment();
  const candidates = [
    getCachedEpsonSecretKey(endpoint) ?? "",
    tryDefaultFirst ? epsonTseSecretKey : "",
    resolveSecretKey(secretKey),
    epsonTseSecretKey,
    epsonTseFallbackSecretKey,
  ];
  return [...new Set(candidates.map((key) => key.trim()).filter(Boolean))];
}

function isHostAuthError(error: unknown): boolean {
  return error instanceof EpsonTseError && error.tseResult === "OTHER_ERROR_HOST_AUTHENTICATION_FAILED";
}

/** Only a refused key leads to the next one: repeating a wrong PIN would use up the attempts that the TSE allows. */
export async function authenticateWithSecretKeyFallback(
  endpoint: EpsonEndpoint,
  secretKey: string,
  tryDefaultFirst: boolean,
  attempt: (key: string) => Promise<JsonRecord>,
): Promise<{ output: JsonRecord; secretKeyUsed: string }> {
  const cacheKey = endpointKey(endpoint);
  let lastError: unknown;
  for (const key of buildSecretKeyCandidates(endpoint, secretKey, tryDefaultFirst)) {
    try {
      const output = await attempt(key);
      // Remembered so that the next login begins with this key instead of going through refused
      // ones.
      secretKeyCache.set(cacheKey, key);
      return { output, secretKeyUsed: key };
    } catch (error) {
      // The cached key is forgotten on any failure, also a wrong PIN or a lost connection; the
      // next success stores it again. A cached key other than the one just tried stays.
      if (secretKeyCache.get(cacheKey) === key) secretKeyCache.delete(cacheKey);
      if (!isHostAuthError(error)) throw error;
      lastError = error;
    }
  }
  throw lastError;
}

export async function epsonGetChallenge(endpoint: EpsonEndpoint, userId: string): Promise<string> {
  const { challenge } = await epsonOperate(endpoint, "GetChallenge", { userId: userId.trim() });
  // Without a challenge there is nothing to hash, so the login ends here.
  if (!toText(challenge)) throw new Error("GetChallenge response missing challenge");
  return toText(challenge);
}

/**
 * Every key tried fetches a challenge of its own, and the lock covers just that pair of requests.
 * The self-test handling lies around the whole row of keys, not around a single attempt.
 */
function logIn(
  endpoint: EpsonEndpoint,
  userId: string,
  secretKey: string,
  tryDefaultFirst: boolean,
  functionName: string,
  input: JsonRecord,
) {
  const attempt = (key: string) =>
    // A challenge of another login in between would make this one's worthless.
    runExclusively(`login ${endpointKey(endpoint)}`, async () => {
      const hash = computeEpsonAuthHash(await epsonGetChallenge(endpoint, userId), key);
      return epsonOperate(endpoint, functionName, { ...input, hash });
    });
  return afterSelfTest(endpoint, () =>
    authenticateWithSecretKeyFallback(endpoint, secretKey, tryDefaultFirst, attempt),
  );
}

async function readSerial(endpoint: EpsonEndpoint): Promise<string> {
  const { tseInformation } = await epsonOperate(endpoint, "GetStorageInfo");
  return toText(toRecord(tseInformation).serialNumber);
}

/** One at a time, so that no second login repeats a PIN whose refusal is just coming in. */
function logInWithPin(
  endpoint: EpsonEndpoint,
  userId: string,
  { secretKey, isAutomatic = false }: Pick<TimeAdminLogin, "secretKey" | "isAutomatic">,
  functionName: string,
  input: JsonRecord & { pin: string },
): Promise<JsonRecord> {
  // The lock is named after the function as well, so admin and time admin logins don't wait for
  // each other here.
  return runExclusively(`${functionName} ${endpointKey(endpoint)}`, async () => {
    // A login that somebody asked for by hand skips this check and may try the PIN again.
    if (isAutomatic) await assertPinNotRefused(functionName, input.pin, () => readSerial(endpoint));
    try {
      const { output } = await logIn(endpoint, userId, secretKey, false, functionName, input);
      forgetRefusedPin(functionName);
      return output;
    } catch (error) {
      // If the serial can't be read, the refusal is noted without it; the caller should see the
      // refusal and not the error of this extra request.
      if (isPinRefused(error)) noteRefusedPin(functionName, input.pin, await readSerial(endpoint).catch(() => ""));
      throw error;
    }
  });
}

/**
 * There is no PIN in this login, so it goes straight to logIn, without the memory of refused PINs.
 */
export async function epsonAuthenticateHost(
  endpoint: EpsonEndpoint,
  secretKey: string,
  tryDefaultFirst = false,
): Promise<{ secretKeyUsed: string }> {
  const { secretKeyUsed } = await logIn(endpoint, ADMINISTRATOR, secretKey, tryDefaultFirst, "AuthenticateHost", {
    userId: ADMINISTRATOR,
  });
  return { secretKeyUsed };
}

export async function epsonDeauthenticateHost(endpoint: EpsonEndpoint): Promise<void> {
  try {
    await epsonOperate(endpoint, "DeauthenticateHost", { userId: ADMINISTRATOR });
  } catch (error) {
    // A host that is not logged in is what was wanted, so this refusal counts as success.
    if (!(error instanceof EpsonTseError) || error.tseResult !== "OTHER_ERROR_UNAUTHENTICATED_HOST") throw error;
  }
}

export async function epsonAuthenticateAdmin(
  endpoint: EpsonEndpoint,
  adminPin: string,
  secretKey: string,
  isAutomatic = false,
): Promise<JsonRecord> {
  const pin = adminPin.trim();
  // Refused here, before the TSE sees it, so a blank PIN uses up no attempt.
  if (!pin) throw new Error("Epson TSE Admin PIN is required");
  const input = { userId: ADMINISTRATOR, pin };
  return logInWithPin(endpoint, ADMINISTRATOR, { secretKey, isAutomatic }, "AuthenticateUserForAdmin", input);
}

export function epsonLogOutAdmin(endpoint: EpsonEndpoint): Promise<JsonRecord> {
  return epsonOperate(endpoint, "LogOutForAdmin");
}

/** One admin session at a time: the logout at its end would cut off a second one. */
export function runAsAdmin<Result>(
  endpoint: EpsonEndpoint,
  adminPin: string,
  secretKey: string,
  step: () => Promise<Result>,
  isAutomatic = false,
): Promise<Result> {
  return runExclusively(`admin ${endpointKey(endpoint)}`, async () => {
    // Outside the try: if the login fails, neither the step nor the logout runs.
    await epsonAuthenticateAdmin(endpoint, adminPin, secretKey, isAutomatic);
    try {
      return await step();
    } finally {
      // An error of the logout is dropped, so that the result or the error of the step reaches the
      // caller.
      await epsonLogOutAdmin(endpoint).catch(() => {});
    }
  });
}

/**
 * The challenge is asked for in the name of the client, not of the administrator. There is no
 * logout here, since epsonSyncTime needs the login to last.
 */
export async function epsonAuthenticateTimeAdmin(endpoint: EpsonEndpoint, login: TimeAdminLogin): Promise<JsonRecord> {
  const clientId = login.clientId.trim();
  const pin = login.timeAdminPin.trim();
  if (!clientId) throw new Error("POS Client ID is required");
  if (!pin) throw new Error("Epson TSE TimeAdmin PIN is required");
  return logInWithPin(endpoint, clientId, login, "AuthenticateUserForTimeAdmin", { clientId, pin });
}

export function epsonLogOutTimeAdmin(endpoint: EpsonEndpoint, clientId: string): Promise<JsonRecord> {
  return epsonOperate(endpoint, "LogOutForTimeAdmin", { clientId: clientId.trim() });
}

export interface EpsonSetUpCredentials {
  puk: string;
  adminPin: string;
  timeAdminPin: string;
}

/**
 * Sent without login or challenge. The three secrets are trimmed first, so one made of blanks is
 * refused before anything reaches the TSE.
 */
export async function epsonSetUp(endpoint: EpsonEndpoint, credentials: EpsonSetUpCredentials): Promise<JsonRecord> {
  const input = {
    puk: credentials.puk.trim(),
    adminPin: credentials.adminPin.trim(),
    timeAdminPin: credentials.timeAdminPin.trim(),
  };
  if (!input.puk || !input.adminPin || !input.timeAdminPin) {
    throw new Error("PUK, Admin PIN, and TimeAdmin PIN are required for SetUp");
  }
  return epsonOperate(endpoint, "SetUp", input, SET_UP_TIMEOUT_MS);
}

/**
 * Reads the list and adds the client within one admin session. With A registered and B asked for,
 * it gives A and B and registeredNow true, without reading the list again. IDs are compared
 * exactly, including upper and lower case.
 */
export async function epsonEnsureClientRegistered(
  endpoint: EpsonEndpoint,
  clientId: string,
  adminPin: string,
  secretKey: string,
): Promise<{ registeredClients: string[]; registeredNow: boolean }> {
  const id = clientId.trim();
  if (!id) throw new Error("POS Client ID is required");
  return runAsAdmin(endpoint, adminPin, secretKey, async () => {
    const { registeredClientIdList } = await epsonOperate(endpoint, "GetRegisteredClientList");
    // An answer without a list is taken as no clients, which leads to a registration.
    const registeredClients = Array.isArray(registeredClientIdList) ? registeredClientIdList.map(toText) : [];
    if (registeredClients.includes(id)) return { registeredClients, registeredNow: false };
    await epsonOperate(endpoint, "RegisterClient", { userId: ADMINISTRATOR, clientId: id });
    return { registeredClients: [...registeredClients, id], registeredNow: true };
  });
}

/**
 * Cuts the fraction off and doesn't round: 10:20:30.987Z becomes 10:20:30Z.
 */
export function formatUtcIsoSeconds(date = new Date()): string {
  return date.toISOString().replace(/\.\d+Z$/, "Z");
}

/** Sets the TSE's clock, to the time after the login unless told otherwise. The time admin stays logged in for the following transactions. */
export async function epsonSyncTime(endpoint: EpsonEndpoint, login: TimeAdminLogin, date?: Date): Promise<JsonRecord> {
  await epsonAuthenticateTimeAdmin(endpoint, login);
  return epsonOperate(endpoint, "UpdateTime", {
    userId: login.clientId.trim(),
    newDateTime: formatUtcIsoSeconds(date),
    useTimeSync: false,
  });
}

/**
 * The second result is matched as a part of the text, so it is found behind a prefix too.
 */
function needsTimeAdmin(error: unknown): boolean {
  if (!(error instanceof EpsonTseError)) return false;
  return error.tseResult === "TSE1_ERROR_NO_TIME_SET" || error.tseResult.includes("UNAUTHENTICATED_TIME_ADMIN");
}

/**
 * Runs the operation and, if the TSE lacks its self-test, its time or the time admin, repairs that
 * and runs it once more. A second failure goes to the caller. The operation has to bear being
 * started twice.
 */
export async function runWithTimeAdminAutoAuth<Result>(
  endpoint: EpsonEndpoint,
  login: TimeAdminLogin,
  operation: () => Promise<Result>,
): Promise<Result> {
  try {
    return await operation();
  } catch (error) {
    const isSelfTestDue = needsSelfTest(error);
    // Without a time admin PIN the clock could not be set afterwards, so even a due self-test is
    // not run and the first error stands.
    if (!(isSelfTestDue || needsTimeAdmin(error)) || !login.timeAdminPin.trim()) throw error;
    if (isSelfTestDue) await epsonRunSelfTest(endpoint);
    console.log("[EpsonTSE] Re-authenticating TimeAdmin + UpdateTime and retrying...");
    await epsonSyncTime(endpoint, login);
    return operation();
  }
}

/**
 * Logs in as host with the default key tried before the given one. The host is logged out after a
 * failure too, and an error of that logout is dropped.
 */
async function runAsHost(endpoint: EpsonEndpoint, secretKey: string, functionName: string, input: JsonRecord) {
  await epsonAuthenticateHost(endpoint, secretKey, true);
  try {
    return await epsonOperate(endpoint, functionName, { userId: ADMINISTRATOR, ...input });
  } finally {
    await epsonDeauthenticateHost(endpoint).catch(() => {});
  }
}

/**
 * Runs under the host login, so it asks for the old PUK but for no PIN.
 */
export function epsonChangePuk(
  endpoint: EpsonEndpoint,
  secretKey: string,
  oldPuk: string,
  newPuk: string,
): Promise<JsonRecord> {
  return runAsHost(endpoint, secretKey, "ChangePuk", { oldPuk: oldPuk.trim(), newPuk: newPuk.trim() });
}

export function epsonUnblockUser(
  endpoint: EpsonEndpoint,
  secretKey: string,
  role: string,
  puk: string,
  newPin: string,
): Promise<JsonRecord> {
  // Every role other than "timeAdmin" unblocks the admin.
  const functionName = role === "timeAdmin" ? "UnblockUserForTimeAdmin" : "UnblockUserForAdmin";
  return runAsHost(endpoint, secretKey, functionName, { puk: puk.trim(), newPin: newPin.trim() });
}
