import { toRecord, toText } from "../base/values";
import { t } from "../i18n";

const LATE_PREFIX = "LATE_";

/** What to do about a failure that a printer or the device host names by its code; undefined for an unknown one. */
export function explainFailureCode(code: string): string | undefined {
  const isLate = code.startsWith(LATE_PREFIX);
  const key = `printer.failures.${isLate ? code.slice(LATE_PREFIX.length) : code}`;
  const reason = t(key);
  if (!code || reason === key) return undefined;
  return isLate ? t("printer.failures.printsOn", { reason }) : reason;
}

/** Calls the device host and lets its failures speak the user's language. */
export async function callDevice<Result>(call: () => Promise<Result>): Promise<Result> {
  try {
    return await call();
  } catch (error) {
    const code = toText(toRecord(error).code);
    const message = explainFailureCode(code);
    throw message ? Object.assign(new Error(message, { cause: error }), { code }) : error;
  }
}
