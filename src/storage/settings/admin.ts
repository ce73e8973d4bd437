/*
 * Answers whether an admin PIN is set, whether a typed one matches, and which actions ask for it,
 * all read from the settings store. The stored text is either a hash record or plain text, and the
 * record pattern decides which way it is compared. A save hashes a new PIN, writes it together
 * with the flags in one go and announces "admin" once.
 */
import { ADMIN_KEYS, getSetting, saveSettings } from "../settings-store";
import { hashAdminPin, isAdminPinRecord, matchesAdminPinRecord } from "./admin-pin";
import { type Given, toFlagText } from "./values";

export { hashAdminPin } from "./admin-pin";

export interface AdminSettings {
  adminPinSet: boolean;
  requireAdminToCreateCustomer: boolean;
  requireAdminToDeliverInvoice: boolean;
  requireAdminForSettings: boolean;
}

/** The stored value, a hash record or an old database's plain PIN: for comparison only, never shown or logged. */
export function getAdminPin(): string {
  return getSetting(ADMIN_KEYS.adminPin).trim();
}

export function hasAdminPin(): boolean {
  return getAdminPin() !== "";
}

/**
 * With no PIN stored nothing matches, not even an empty candidate, so "no PIN" has to be told
 * apart with hasAdminPin. Typing the stored record itself fails too, since a record is compared by
 * deriving a key from the candidate.
 */
export function matchesAdminPin(candidate: string): boolean {
  const stored = getAdminPin();
  if (stored === "") return false;
  return isAdminPinRecord(stored) ? matchesAdminPinRecord(candidate, stored) : candidate.trim() === stored;
}

export function isRequireAdminToCreateCustomer(): boolean {
  return getSetting(ADMIN_KEYS.requireAdminToCreateCustomer) === "1";
}

export function isRequireAdminToDeliverInvoice(): boolean {
  return getSetting(ADMIN_KEYS.requireAdminToDeliverInvoice) === "1";
}

export function isRequireAdminForSettings(): boolean {
  return getSetting(ADMIN_KEYS.requireAdminForSettings) === "1";
}

export function getAdminSettings(): AdminSettings {
  return {
    adminPinSet: hasAdminPin(),
    requireAdminToCreateCustomer: isRequireAdminToCreateCustomer(),
    requireAdminToDeliverInvoice: isRequireAdminToDeliverInvoice(),
    requireAdminForSettings: isRequireAdminForSettings(),
  };
}

/** An empty PIN removes the stored one. A plain PIN of an older database becomes a record with the first save. */
export function saveAdminSettings(fields: Given<Omit<AdminSettings, "adminPinSet"> & { adminPin: string }>): void {
  saveSettings("admin", [
    [ADMIN_KEYS.adminPin, toStoredPin(fields.adminPin)],
    [ADMIN_KEYS.requireAdminToCreateCustomer, toFlagText(fields.requireAdminToCreateCustomer)],
    [ADMIN_KEYS.requireAdminToDeliverInvoice, toFlagText(fields.requireAdminToDeliverInvoice)],
    [ADMIN_KEYS.requireAdminForSettings, toFlagText(fields.requireAdminForSettings)],
  ]);
}

/**
 * Undefined tells the store to leave the key alone, while null or blanks give "" and so clear the
 * PIN.
 */
function toStoredPin(given: string | null | undefined): string | undefined {
  if (given !== undefined) return given?.trim() ? hashAdminPin(given) : "";
  const stored = getAdminPin();
  return stored === "" || isAdminPinRecord(stored) ? undefined : hashAdminPin(stored);
}
