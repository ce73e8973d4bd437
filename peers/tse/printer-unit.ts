/*
 * Simulates a printer's TSE as a set of named functions that are called with JSON-like input. Each
 * call enters through operate, which checks the self-test, runs the function and turns a thrown
 * Refusal into a result code. PINs, clients and clock state belong to the unit, while logins
 * belong to one connection and are handed in with each call. A transaction needs a registered
 * client, a time admin login for that client and a time set since the last self-test. Signing
 * itself is left to the signing unit.
 */
import { createHash, randomBytes } from "node:crypto";
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { createSigningUnit, formatLogTime, type SignedEntry, type SigningUnit } from "./signing-unit";

/**
 * Host and admin logins look up their challenge under this user id, so GetChallenge has to be
 * called with it first.
 */
const ADMINISTRATOR = "Administrator";
const MAX_RETRIES = 3;
const PUK_LENGTH = 6;
const PIN_LENGTH = 5;
const SELF_TEST_VALID_MS = 25 * 3_600_000;
/** Everything else waits for a self-test that is due. */
const WORKS_WITHOUT_SELF_TEST = ["GetStorageInfo", "GetChallenge", "RunTSESelfTest"];
/** No multiple of 3: every chunk ends in padding of its own. */
const EXPORT_CHUNK_BYTES = 10_000;

type Role = "admin" | "timeAdmin";
type Input = Record<string, unknown>;

/**
 * A wrong value costs one retry and a right one restores them all; at 0 even the right value is
 * refused.
 */
interface Secret {
  value: string;
  retries: number;
}

/** What one connection has achieved; it ends with the connection. */
export interface PrinterLogins {
  /**
   * From user id to challenge. GetChallenge clears the map first, so it holds one entry at most.
   */
  challenges: Map<string, string>;
  isHost: boolean;
  isAdmin: boolean;
  timeAdmins: Set<string>;
  /**
   * Null means that no export has begun; an empty array means that all chunks were fetched but the
   * export isn't finalized.
   */
  exportParts: Buffer[] | null;
}

export interface PrinterUnit {
  signing: SigningUnit;
  clients: Set<string>;
  /** The clock is lost without power; the self-test runs at the next start. */
  losePower(): void;
  /** As after 25 hours without a restart. */
  letSelfTestFallDue(): void;
  newLogins(): PrinterLogins;
  /**
   * Refusals come back as a result code; any other error is thrown on to the caller.
   */
  operate(logins: PrinterLogins, functionName: string, input: Input): { result: string; output?: Input };
}

export interface PrinterUnitOptions {
  secretKey?: string;
  puk?: string;
  adminPin?: string;
  timeAdminPin?: string;
  clients?: string[];
  signing?: SigningUnit;
  /** Called with the options that make the same TSE again. */
  keep?: (credentials: PrinterUnitOptions) => void;
}

/**
 * Carries a result code, and output if there is some, from deep inside a function up to operate.
 */
class Refusal extends Error {
  constructor(
    readonly result: string,
    readonly output?: Input,
  ) {
    super(result);
  }
}

const newLogins = (): PrinterLogins => ({
  challenges: new Map(),
  isHost: false,
  isAdmin: false,
  timeAdmins: new Set(),
  exportParts: null,
});

/**
 * The assertion signature also narrows types, so that callers can use a checked value without a
 * cast.
 */
function demand(condition: unknown, result: string): asserts condition {
  if (!condition) throw new Refusal(result);
}

const credentialsFile = (folder: string) => join(folder, "printer-tse.json");

/** Nothing before it has been set up. */
export function readPrinterCredentials(folder: string): PrinterUnitOptions {
  const file = credentialsFile(folder);
  return existsSync(file) ? JSON.parse(readFileSync(file, "utf8")) : {};
}

/** One that also survives the end of the process. */
export function openPrinterUnit(folder: string): PrinterUnit {
  // Credentials and signing journal lie in two files of the same folder. The stored credentials
  // are spread first, so that signing and keep are set here in any case.
  return createPrinterUnit({
    ...readPrinterCredentials(folder),
    signing: createSigningUnit(97, join(folder, "printer-tse.jsonl")),
    // Rewrites the whole file. The mode takes effect only when the file is created.
    keep: (credentials) => writeFileSync(credentialsFile(folder), JSON.stringify(credentials), { mode: 0o600 }),
  });
}

/** The TSE inside a printer. Without PINs it is as delivered: not yet set up. */
export function createPrinterUnit(options: PrinterUnitOptions = {}): PrinterUnit {
  const { signing = createSigningUnit(97) } = options;
  const { secretKey = "TRIVALDO" } = options;
  // Makes a fresh object with all retries, so replacing a secret also lifts its block.
  const secretOf = (value = ""): Secret => ({ value, retries: MAX_RETRIES });
  const pins: Record<Role, Secret> = { admin: secretOf(options.adminPin), timeAdmin: secretOf(options.timeAdminPin) };
  const puk = secretOf(options.puk);
  const clients = new Set(options.clients);
  // A stored PUK is the mark of a finished set-up.
  let isInitialized = Boolean(options.puk);
  // False for a new unit too: transactions are refused until UpdateTime has been called.
  let hasValidTime = false;
  let selfTestDueAt = Date.now() + SELF_TEST_VALID_MS;

  // The challenge is dropped before anything is compared, so each one serves a single attempt,
  // even a failed one. It must have been fetched for the same user id.
  function checkHash(logins: PrinterLogins, userId: string, hash: unknown): void {
    const challenge = logins.challenges.get(userId);
    logins.challenges.clear();
    demand(challenge, "OTHER_ERROR_NO_CHALLENGE");
    // Hashes the challenge as base64 text, not its 32 decoded bytes, directly followed by the
    // secret key.
    const expected = createHash("sha256").update(`${challenge}${secretKey}`).digest("base64");
    demand(hash === expected, "OTHER_ERROR_HOST_AUTHENTICATION_FAILED");
  }

  function checkSecret(secret: Secret, value: unknown): void {
    // Three wrong values report 2, 1 and 0 remaining retries; the fourth attempt ends here
    // whatever its value.
    demand(secret.retries > 0, "TSE1_ERROR_AUTHENTICATION_PIN_BLOCKED");
    if (value !== secret.value) {
      secret.retries--;
      throw new Refusal("TSE1_ERROR_AUTHENTICATION_FAILED", { remainingRetries: secret.retries });
    }
    secret.retries = MAX_RETRIES;
  }

  function checkLength(secret: unknown, length: number): void {
    demand(typeof secret === "string" && secret.length === length, "JSON_ERROR_INVALID_PARAMETER");
  }

  // Checks the PUK before the new PIN, so a wrong PUK costs a retry even when the new PIN has the
  // wrong length. The role's secret is replaced as a whole, which gives it all its retries back.
  function unblock(role: Role, logins: PrinterLogins, input: Input) {
    demand(logins.isHost, "OTHER_ERROR_UNAUTHENTICATED_HOST");
    checkSecret(puk, input.puk);
    checkLength(input.newPin, PIN_LENGTH);
    pins[role] = secretOf(String(input.newPin));
  }

  // Shared by start and finish. The order of the checks decides which code a caller sees when
  // several conditions fail; the result is the process data as plain text.
  function checkTransaction(logins: PrinterLogins, { clientId, processData }: Input): string {
    demand(typeof clientId === "string" && clients.has(clientId), "TSE1_ERROR_CLIENT_NOT_REGISTERED");
    demand(logins.timeAdmins.has(clientId), "OTHER_ERROR_UNAUTHENTICATED_TIME_ADMIN_USER");
    demand(hasValidTime, "TSE1_ERROR_NO_TIME_SET");
    // Buffer.from skips characters that aren't base64 instead of failing, so the text is encoded
    // again and compared. "QmVsZWc=" gives "Beleg" and passes; without its "=" it is refused.
    const bytes = Buffer.from(String(processData), "base64");
    demand(bytes.toString("base64") === processData, "JSON_ERROR_INVALID_PARAMETER");
    return bytes.toString("utf8");
  }

  const describeEntry = (entry: SignedEntry) => ({
    logTime: formatLogTime(entry),
    signatureCounter: entry.signatureCounter,
    signature: entry.signature.toString("base64"),
  });

  // Keyed by the function name that operate receives. A function reports failure by throwing a
  // Refusal; undefined means success without output.
  const functions: Record<string, (logins: PrinterLogins, input: Input) => Input | undefined> = {
    // Needs no login and runs even when the self-test is due, so a caller can learn that from
    // hasPassedSelfTest. Starts and finishes both count as signatures. The archive is built in
    // full just to tell its size.
    GetStorageInfo: () => ({
      tseInformation: {
        serialNumber: signing.serial.toString("base64"),
        vendorType: "TSE1",
        tseDescription: "BSI-K-TR-0000-0000",
        tsePublicKey: signing.publicKey.toString("base64"),
        signatureAlgorithm: signing.algorithm,
        createdSignatures: signing.log.length,
        remainingSignatures: 20_000_000 - signing.log.length,
        maxSignatures: 20_000_000,
        registeredClients: clients.size,
        maxRegisteredClients: 100,
        startedTransactions: signing.openTransactions.size,
        maxStartedTransactions: 512,
        tseInitializationState: isInitialized ? "INITIALIZED" : "UNINITIALIZED",
        hasPassedSelfTest: Date.now() < selfTestDueAt,
        isTSEUnlocked: true,
        hasValidTime,
        timeUntilNextSelfTest: Math.max(0, Math.floor((selfTestDueAt - Date.now()) / 1000)),
        certificateExpirationDate: "2099-12-31T23:59:59Z",
        tarExportSize: signing.exportTar().length,
        tseCapacity: 14_000_000,
        tseCurrentSize: signing.log.length,
        cdcId: "simulated",
      },
      smartInformation: { tseHealth: "PASS", isReplacementNeeded: false },
    }),
    // Afterwards a caller has to log in again and set the time before the next transaction.
    RunTSESelfTest: (logins) => {
      // Overwrites the fields in place, because the caller goes on using the same object.
      Object.assign(logins, newLogins());
      hasValidTime = false;
      selfTestDueAt = Date.now() + SELF_TEST_VALID_MS;
      return undefined;
    },
    // The PEM text is itself wrapped in base64, so a reader decodes once to get PEM.
    GetLogMessageCertificate: () => ({
      logMessageCertificate: Buffer.from(signing.certificatePem).toString("base64"),
    }),
    // A new challenge voids the previous one, even one for another user.
    GetChallenge: (logins, { userId }) => {
      const challenge = randomBytes(32).toString("base64");
      logins.challenges.clear();
      logins.challenges.set(String(userId), challenge);
      return { challenge };
    },
    AuthenticateHost: (logins, { hash }) => {
      checkHash(logins, ADMINISTRATOR, hash);
      logins.isHost = true;
      return undefined;
    },
    DeauthenticateHost: (logins) => {
      demand(logins.isHost, "OTHER_ERROR_UNAUTHENTICATED_HOST");
      logins.isHost = false;
      return undefined;
    },
    // The hash is checked first, so a wrong hash costs no PIN retry.
    AuthenticateUserForAdmin: (logins, { pin, hash }) => {
      checkHash(logins, ADMINISTRATOR, hash);
      checkSecret(pins.admin, pin);
      logins.isAdmin = true;
      return { authenticationResult: "AUTHENTICATION_OK" };
    },
    LogOutForAdmin: (logins) => {
      demand(logins.isAdmin, "OTHER_ERROR_UNAUTHENTICATED_ADMIN_USER");
      logins.isAdmin = false;
      return undefined;
    },
    // The challenge must have been fetched with the client id as user id. All clients share one
    // time admin PIN and its retries, but each client has a login of its own.
    AuthenticateUserForTimeAdmin: (logins, { clientId, pin, hash }) => {
      checkHash(logins, String(clientId), hash);
      demand(clients.has(String(clientId)), "TSE1_ERROR_CLIENT_NOT_REGISTERED");
      checkSecret(pins.timeAdmin, pin);
      logins.timeAdmins.add(String(clientId));
      return { authenticationResult: "AUTHENTICATION_OK" };
    },
    LogOutForTimeAdmin: (logins, { clientId }) => {
      // Set.delete returns false for a client that wasn't logged in, so one call both checks and
      // logs out.
      demand(logins.timeAdmins.delete(String(clientId)), "OTHER_ERROR_UNAUTHENTICATED_TIME_ADMIN_USER");
      return undefined;
    },
    // All three lengths are checked before anything is assigned, so a refused set-up leaves the
    // unit unchanged. Since isInitialized is set here, operate hands the new credentials to keep
    // within the same call.
    SetUp: (_logins, input) => {
      demand(!isInitialized, "TSE1_ERROR_TSE_ALREADY_SET_UP");
      checkLength(input.puk, PUK_LENGTH);
      checkLength(input.adminPin, PIN_LENGTH);
      checkLength(input.timeAdminPin, PIN_LENGTH);
      puk.value = String(input.puk);
      pins.admin = secretOf(String(input.adminPin));
      pins.timeAdmin = secretOf(String(input.timeAdminPin));
      isInitialized = true;
      return undefined;
    },
    GetRegisteredClientList: (logins) => {
      demand(logins.isAdmin, "OTHER_ERROR_UNAUTHENTICATED_ADMIN_USER");
      return { registeredClientIdList: [...clients] };
    },
    RegisterClient: (logins, { clientId }) => {
      demand(logins.isAdmin, "OTHER_ERROR_UNAUTHENTICATED_ADMIN_USER");
      // Registering a client twice changes nothing, as clients is a set.
      clients.add(String(clientId));
      return undefined;
    },
    // Only notes that a time has been given: the signing unit takes its log times from the process
    // clock.
    UpdateTime: (logins, { userId, newDateTime }) => {
      demand(logins.timeAdmins.has(String(userId)), "OTHER_ERROR_UNAUTHENTICATED_TIME_ADMIN_USER");
      demand(/^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\dZ$/.test(String(newDateTime)), "JSON_ERROR_INVALID_PARAMETER");
      hasValidTime = true;
      return undefined;
    },
    // Needs a host login, not an admin login. A wrong old PUK costs one of the retries that
    // unblocking a PIN also draws on.
    ChangePuk: (logins, { oldPuk, newPuk }) => {
      demand(logins.isHost, "OTHER_ERROR_UNAUTHENTICATED_HOST");
      checkSecret(puk, oldPuk);
      checkLength(newPuk, PUK_LENGTH);
      puk.value = String(newPuk);
      return undefined;
    },
    UnblockUserForAdmin: (logins, input) => void unblock("admin", logins, input),
    UnblockUserForTimeAdmin: (logins, input) => void unblock("timeAdmin", logins, input),
    StartTransaction: (logins, input) => {
      const processData = checkTransaction(logins, input);
      const entry = signing.start(String(input.clientId), String(input.processType), processData);
      return {
        transactionNumber: entry.transactionNumber,
        serialNumber: signing.serial.toString("base64"),
        ...describeEntry(entry),
      };
    },
    // The signing unit returns null when the number isn't open for this client, for instance after
    // it has been finished once; that becomes TSE1_ERROR_NO_TRANSACTION.
    FinishTransaction: (logins, input) => {
      const processData = checkTransaction(logins, input);
      demand(Number.isInteger(input.transactionNumber), "JSON_ERROR_INVALID_PARAMETER");
      const number = Number(input.transactionNumber);
      const entry = signing.finish(String(input.clientId), number, String(input.processType), processData);
      demand(entry, "TSE1_ERROR_NO_TRANSACTION");
      return describeEntry(entry);
    },
    // Lists one client's open numbers without a login; a clientId that matches none yields an
    // empty list.
    GetStartedTransactionList: (_logins, { clientId }) => ({
      startedTransactionNumberList: [...signing.openTransactions]
        .filter(([, open]) => open.clientId === clientId)
        .map(([number]) => number),
    }),
    // Takes a snapshot: later signatures don't enter it, and a second call replaces it and starts
    // from the first chunk. An archive of 25,600 bytes is cut into 10,000, 10,000 and 5,600.
    ArchiveExport: (logins) => {
      demand(logins.isAdmin, "OTHER_ERROR_UNAUTHENTICATED_ADMIN_USER");
      const tar = signing.exportTar();
      logins.exportParts = [];
      for (let start = 0; start < tar.length; start += EXPORT_CHUNK_BYTES) {
        logins.exportParts.push(tar.subarray(start, start + EXPORT_CHUNK_BYTES));
      }
      return { tarExportSize: tar.length };
    },
    GetExportData: (logins) => {
      demand(logins.isAdmin && logins.exportParts, "TSE1_ERROR_NO_EXPORT");
      // Removes the chunk before the status is worked out, so the last chunk already arrives with
      // EXPORT_COMPLETE. Further calls give an empty string until the export is finalized.
      const exportData = logins.exportParts.shift()?.toString("base64") ?? "";
      return { exportData, exportStatus: logins.exportParts.length ? "EXPORT_INCOMPLETE" : "EXPORT_COMPLETE" };
    },
    FinalizeExport: (logins) => {
      demand(logins.isAdmin && logins.exportParts, "TSE1_ERROR_NO_EXPORT");
      logins.exportParts = null;
      return undefined;
    },
  };

  return {
    signing,
    clients,
    // Clients, PINs and the log stay. Logins are held by the caller, so they can't be reset from
    // here.
    losePower() {
      hasValidTime = false;
      selfTestDueAt = Date.now() + SELF_TEST_VALID_MS;
    },
    letSelfTestFallDue() {
      // Zero lies in the past, so operate refuses most functions until a self-test or a loss of
      // power sets a new due time.
      selfTestDueAt = 0;
    },
    newLogins,
    operate(logins, functionName, input) {
      // An unknown name is reported as such even while a self-test is due.
      const run = functions[functionName];
      if (!run) return { result: "JSON_ERROR_UNKNOWN_FUNCTION" };
      if (Date.now() >= selfTestDueAt && !WORKS_WITHOUT_SELF_TEST.includes(functionName)) {
        return { result: "TSE1_ERROR_WRONG_STATE_NEEDS_SELF_TEST" };
      }
      try {
        const output = run(logins, input) ?? {};
        // Checked after the run, so that SetUp is saved too. From then on each successful call
        // saves, even one that only reads; a refused call doesn't get here.
        if (isInitialized) {
          options.keep?.({
            puk: puk.value,
            adminPin: pins.admin.value,
            timeAdminPin: pins.timeAdmin.value,
            clients: [...clients],
          });
        }
        return { result: "EXECUTION_OK", output };
      } catch (error) {
        if (error instanceof Refusal) return { result: error.result, output: error.output };
        throw error;
      }
    },
  };
}
