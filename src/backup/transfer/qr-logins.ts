import { EMAIL_KEYS, getSetting, SYNC_KEYS, TSE_KEYS } from "../../storage/settings-store";
import type { TransferredSettings } from "./qr-payload";

/** What the till shows to each server by itself, as soon as it knows its address. */
const LOGINS: readonly [host: string, secrets: readonly string[]][] = [
  [SYNC_KEYS.host, [SYNC_KEYS.authToken]],
  [EMAIL_KEYS.smtpHost, [EMAIL_KEYS.smtpUser, EMAIL_KEYS.smtpPassword]],
  [TSE_KEYS.serverHost, [TSE_KEYS.bindPin]],
];

/** Clears the login of each server that these settings replace by another one without a login of its own. */
export function clearFormerLogins(settings: TransferredSettings): TransferredSettings {
  const replaced = LOGINS.filter(([host]) => Object.hasOwn(settings, host) && !isSameHost(settings[host], host));
  const cleared = replaced.flatMap(([, secrets]) => secrets.map((key) => [key, ""]));
  return { ...Object.fromEntries(cleared), ...settings };
}

const isSameHost = (given = "", key: string) => normalizeHost(given) === normalizeHost(getSetting(key));

/** One server's name in one form: also for capitals, umlauts, and a dot at the end. */
function normalizeHost(text: string): string {
  const host = text.trim().toLowerCase().replace(/\.$/, "");
  const address = `https://${host}`;
  return URL.canParse(address) ? new URL(address).hostname : host;
}
