/*
 * Takes crash reports over HTTP and accepts only those that have exactly the expected headers,
 * fields and values. answer passes each request to findFault and turns its text into a 400, or its
 * absence into a 202 without a body. Nothing is kept between requests.
 */
import { type PeerAnswer, type PeerOptions, type ReceivedRequest, startPeer } from "./peer";

type Check = (value: unknown) => boolean;

const isText: Check = (value) => typeof value === "string";
const isNullOrText: Check = (value) => value === null || isText(value);
const isObject: Check = (value) => typeof value === "object" && value !== null && !Array.isArray(value);

/** The report's fields in their order on the wire. */
const REPORT_FIELDS: Record<string, Check> = {
  app: (value) => value === "kolvani",
  version: isText,
  level: (value) => value === "fatal" || value === "error",
  isFatal: (value) => typeof value === "boolean",
  signature: isText,
  name: isText,
  message: isText,
  stack: isText,
  componentStack: isNullOrText,
  // Demands UTC with exactly three digits of milliseconds, the form that Date's toISOString gives
  // for the years 0 to 9999.
  timestamp: (value) => isText(value) && /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z$/.test(String(value)),
  epochMs: Number.isInteger,
  breadcrumbs: (value) => Array.isArray(value) && value.length === 0,
  tag: (value) => value === null,
  context: isObject,
  transport: isText,
};

/** What is wrong with a report; undefined when it is accepted. */
export function findFault({ method, path, headers, body }: ReceivedRequest): string | undefined {
  if (method !== "POST" || path !== "/v1/crashreport") return "Only POST /v1/crashreport";
  if (headers["content-type"] !== "application/json") return "Content-Type must be application/json";
  if (headers.accept !== "application/json") return "Accept must be application/json";
  if (headers.system !== "KOLVANI") return "The header system is missing";
  if (headers.authorization) return "A crash report carries no token";
  // Throws on malformed JSON; answer catches that, whereas another caller of findFault has to do
  // so itself.
  const report = JSON.parse(body.toString());
  if (!isObject(report)) return "The report is no object";
  // Comparing the joined names catches missing, additional and swapped fields at once, since
  // JSON.parse keeps the order of such names.
  if (Object.keys(report).join() !== Object.keys(REPORT_FIELDS).join()) return "Wrong fields or order";
  // Finds the first wrong field in wire order, so a report with several faults names just one.
  const wrong = Object.entries(REPORT_FIELDS).find(([name, isValid]) => !isValid(report[name]));
  return wrong && `Wrong value in ${wrong[0]}`;
}

function answer(request: ReceivedRequest): PeerAnswer {
  let fault: string | undefined;
  try {
    fault = findFault(request);
  } catch {
    fault = "The body is not JSON";
  }
  return fault ? { status: 400, json: { Message: fault } } : { status: 202 };
}

export async function startCrashCollector(options: Partial<PeerOptions> = {}) {
  // The options come last and can therefore replace the name and even answer.
  const peer = await startPeer({ name: "crash collector", answer, ...options });
  return { ...peer, reportUrl: `${peer.url}/v1/crashreport` };
}
