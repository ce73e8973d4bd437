import { computeEpsonAuthHash } from "../../base/bytes";
import { parseJson, toRecord, toText } from "../../base/values";
import { getSetting, setSetting, TSE_KEYS } from "../../storage/settings-store";
import { EpsonTseError } from "./epson-requests";

/** By the function that logs in. */
interface RefusedPin {
  /** Empty when the TSE didn't say it. */
  serial: string;
  pinHash: string;
}

const readAll = () => toRecord(parseJson(getSetting(TSE_KEYS.epsonRefusedPins)));

const hashPin = (loginFunction: string, pin: string) => computeEpsonAuthHash(`${loginFunction}:`, pin);

export function isPinRefused(error: unknown): boolean {
  if (!(error instanceof EpsonTseError) || error.tseResult.includes("HOST_AUTHENTICATION")) return false;
  return error.remainingRetries !== undefined || /AUTHENTICATION_(FAILED|PIN)/.test(error.tseResult);
}

/** Stored, since a till that restarts would use up the next of the few attempts that a TSE allows. */
export function noteRefusedPin(loginFunction: string, pin: string, serial: string): void {
  const refused: RefusedPin = { serial, pinHash: hashPin(loginFunction, pin) };
  setSetting(TSE_KEYS.epsonRefusedPins, JSON.stringify({ ...readAll(), [loginFunction]: refused }));
}

export function forgetRefusedPin(loginFunction: string): void {
  const { [loginFunction]: refused, ...others } = readAll();
  if (refused) setSetting(TSE_KEYS.epsonRefusedPins, Object.keys(others).length ? JSON.stringify(others) : "");
}

/** Another PIN and another TSE get an attempt of their own. */
export async function assertPinNotRefused(
  loginFunction: string,
  pin: string,
  readSerial: () => Promise<string>,
): Promise<void> {
  const { serial, pinHash } = toRecord(readAll()[loginFunction]);
  if (pinHash !== hashPin(loginFunction, pin)) return;
  if (toText(serial) && (await readSerial()) !== serial) return;
  throw new Error(`The TSE has refused this PIN before; ${loginFunction} waits until somebody asks for it`);
}
