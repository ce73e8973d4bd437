/*
 * Carries requests to the TSE in an Epson printer through the native module EpsonTseModule.
 * epsonOperate wraps a function and its input in JSON, sends it and unpacks the answer. Callers
 * can tell failures apart by class: an EpsonTseError means that an answer was parsed and reported
 * no success, while other errors leave open what the TSE did or come before anything was sent.
 */
import { errorMessage, isRecord, type JsonRecord, toRecord, toText } from "../../base/values";
import type { EpsonTseModule, EpsonTseProbe } from "../../platform/epson-tse";
import { nativeModule } from "../../platform/platform";

export const DEFAULT_EPSON_TSE_PORT = 8009;
export const EPSON_TSE_STORAGE = { type: "TSE", vendor: "TSE1" };
export const EPSON_TSE_COMPRESS = { required: true, type: "zip_deflate" };
const REQUEST_TIMEOUT_MS = 10_000;
/**
 * Shorter than for requests, so a printer that is switched off is noticed well within one
 * 12-second round of polling.
 */
export const PROBE_TIMEOUT_MS = 4_000;

export interface EpsonEndpoint {
  host: string;
  port?: number | string;
}

export class EpsonTseError extends Error {
  override readonly name = "EpsonTseError";

  constructor(
    message: string,
    readonly functionName: string,
    readonly tseResult: string,
    readonly errorInfo: string,
    readonly output: JsonRecord,
    readonly remainingRetries?: number,
  ) {
    super(message);
  }
}

/**
 * "8010" gives 8010, while undefined, an empty text, "abc" and 0 all give 8009.
 */
export function resolveEpsonPort(port: unknown): number {
  return Number(port) || DEFAULT_EPSON_TSE_PORT;
}

/**
 * One spelling for each printer: " Printer1 " without a port and "printer1" with "8009" both give
 * "printer1:8009". Cached keys and login locks depend on that.
 */
export function endpointKey({ host, port }: EpsonEndpoint): string {
  return `${host.trim().toLowerCase()}:${resolveEpsonPort(port)}`;
}

export function isEpsonTseTransportAvailable(): boolean {
  return typeof nativeModule("EpsonTseModule")?.operate === "function";
}

/**
 * Asks for just the operation that is needed. It gives back the module and not the bare function,
 * so the caller invokes it as a method of its object.
 */
function requireOperation<Name extends "operate" | "probe">(name: Name): EpsonTseModule {
  const module = nativeModule("EpsonTseModule");
  if (typeof module?.[name] !== "function") {
    throw new Error(
      "EpsonTseModule native module is unavailable. Rebuild the Android app to enable Epson Printer TSE.",
    );
  }
  return module;
}

/**
 * Being async, it rejects if the module is missing and doesn't throw at the call itself.
 */
export async function operateEpsonTseTransport(
  endpoint: EpsonEndpoint,
  requestJson: string,
  timeoutMs = REQUEST_TIMEOUT_MS,
): Promise<string> {
  const module = requireOperation("operate");
  return module.operate(endpoint.host.trim(), resolveEpsonPort(endpoint.port), requestJson, timeoutMs);
}

export async function probeEpsonTseTransport(
  endpoint: EpsonEndpoint,
  timeoutMs = PROBE_TIMEOUT_MS,
): Promise<EpsonTseProbe> {
  const module = requireOperation("probe");
  return module.probe(endpoint.host.trim(), resolveEpsonPort(endpoint.port), timeoutMs);
}

/**
 * Unlike the requests, closing doesn't fail for want of a module or a host; it says false, as
 * there is nothing to close.
 */
export async function closeEpsonTseConnection(endpoint: EpsonEndpoint): Promise<boolean> {
  const module = nativeModule("EpsonTseModule");
  const host = endpoint.host.trim();
  if (!host || typeof module?.closeSession !== "function") return false;
  return Boolean(await module.closeSession(host, resolveEpsonPort(endpoint.port)));
}

/** Runs one function of the TSE and gives the `output` of its answer. */
export async function epsonOperate(
  endpoint: EpsonEndpoint,
  functionName: string,
  input: JsonRecord = {},
  timeoutMs = REQUEST_TIMEOUT_MS,
): Promise<JsonRecord> {
  if (!endpoint.host.trim()) throw new Error("Printer IP is required for Epson TSE");
  const request = JSON.stringify({
    storage: EPSON_TSE_STORAGE,
    function: functionName,
    input,
    compress: EPSON_TSE_COMPRESS,
  });
  const answer = parseAnswer(functionName, await operateEpsonTseTransport(endpoint, request, timeoutMs));
  if (toText(answer.result) === "EXECUTION_OK") return toRecord(answer.output);
  throw describeFailure(functionName, answer);
}

function parseAnswer(functionName: string, text: string): JsonRecord {
  try {
    return toRecord(JSON.parse(text));
  } catch (error) {
    // A plain Error on purpose of the distinction by class: the function may have run although its
    // answer is unreadable, and the activation then treats new credentials as possibly set.
    throw new Error(`Invalid JSON from Epson TSE (${functionName}): ${errorMessage(error)}`);
  }
}

function describeFailure(functionName: string, answer: JsonRecord): EpsonTseError {
  const tseResult = toText(answer.result);
  const output = toRecord(answer.output);
  const details = isRecord(answer.error) ? [answer.error.errorinfo, answer.error.fact] : [];
  const errorInfo = details.map(toText).filter(Boolean).join(" — ");
  // Turns null into undefined but keeps 0, so a PIN without attempts left is still reported as
  // "remaining retries: 0".
  const retries = output.remainingRetries ?? undefined;
  // Parts that are empty or false drop out below. With two details and 2 retries the text reads
  // "SetUp failed: CODE (info — fact) (remaining retries: 2)".
  const message = [
    `${functionName} failed: ${tseResult || "UNKNOWN_ERROR"}`,
    errorInfo && `(${errorInfo})`,
    retries !== undefined && `(remaining retries: ${retries})`,
  ];
  return new EpsonTseError(
    message.filter(Boolean).join(" "),
    functionName,
    tseResult,
    errorInfo,
    output,
    retries as number | undefined,
  );
}
