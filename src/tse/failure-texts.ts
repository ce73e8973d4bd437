/*
 * Turns technical failure messages into texts for the seller, by a list of patterns that is
 * searched from the top. The patterns look at the wording of messages thrown elsewhere, so whoever
 * rewords one of those has to adapt its pattern here.
 */
import { t } from "../i18n";
import { getTseSettings } from "../storage/settings/tse";

/** What the transport and the devices say is English and meant for whoever helps; this is for whoever sells. */
const EXPLANATIONS: [pattern: RegExp, explain: (found: string | undefined) => string][] = [
  [
    /^(?:Network error talking to TSE|TSE request timed out)/,
    () => t("tse.pairErrors.couldNotReach", { base: t("tse.modeCloud") }),
  ],
  [
    /^(?:No connection to the printer|The printer (?:closed|did not answer)|Printer \S+:(\d+) )/,
    (port) => t("tse.epsonProbeOffline", { port: port ?? getTseSettings().epsonPort }),
  ],
  [
    /^(?:No Epson TSE|The printer's TSE could not be opened).*\((\w+)\)$/,
    (code) => t("tse.epsonProbeUnavailable", { code }),
  ],
  [/did not carry out the TSE request|^The printer's TSE is busy/, () => t("tse.failures.busy")],
  [/OTHER_ERROR_HOST_AUTHENTICATION_FAILED/, () => t("tse.failures.wrongSecretKey")],
  [/AUTHENTICATION_PIN_BLOCKED|remaining retries: 0\)/, () => t("tse.failures.pinBlocked")],
  [/AUTHENTICATION_FAILED.*remaining retries: (\d+)/, (count) => t("tse.failures.wrongPin", { count })],
  [/^The TSE has refused this PIN before/, () => t("tse.failures.pinNotRepeated")],
  [/^The TSE runs its self-test|NEEDS_SELF_TEST/, () => t("tse.failures.selfTest")],
  [/^SetUp failed: JSON_ERROR_INVALID_PARAMETER/, () => t("tse.failures.secretLength")],
  [/CLIENT_NOT_REGISTERED/, () => t("tse.failures.clientNotRegistered")],
];

/** Empty for a message that speaks for itself. */
export function explainTseFailure(message: string): string {
  // The first match wins, so the order counts: "AUTHENTICATION_FAILED (remaining retries: 0)" fits
  // the blocked PIN and the wrong PIN, and must meet the blocked one first.
  for (const [pattern, explain] of EXPLANATIONS) {
    const match = pattern.exec(message);
    // Undefined when the pattern has no group or its group took no part, as with a message that
    // names no port.
    if (match) return explain(match[1]);
  }
  return "";
}
