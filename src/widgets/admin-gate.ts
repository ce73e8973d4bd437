import { createListenerSet } from "../base/listeners";
import {
  hasAdminPin,
  isRequireAdminForSettings,
  isRequireAdminToCreateCustomer,
  isRequireAdminToDeliverInvoice,
  matchesAdminPin,
} from "../storage/settings/admin";
import { onSettingsSaved, type SettingsSavedTag } from "../storage/settings-store";
import { navigationRef } from "./navigation";
import type { SettingsSectionId } from "./settings-sections";

export interface AdminPinDialogRequest {
  open: boolean;
  /** Runs once after a correct PIN. */
  onSuccess?: () => void;
}

/** Admin mode ends with the process: it is never stored. */
let isUnlocked = false;

const stateListeners = createListenerSet<boolean>((error) => console.warn("[AdminAuth] state listener error:", error));
const dialogListeners = createListenerSet<AdminPinDialogRequest>((error) =>
  console.warn("[AdminAuth] dialog listener error:", error),
);

export const onAdminStateChange = (listener: (isAdmin: boolean) => void): (() => void) => stateListeners.add(listener);
export const onAdminPinDialogChange = (listener: (request: AdminPinDialogRequest) => void): (() => void) =>
  dialogListeners.add(listener);

/** Without a PIN everybody is the administrator. */
export function isAdmin(): boolean {
  return isUnlocked || !hasAdminPin();
}

export const canAccessSettings = (): boolean => !isRequireAdminForSettings() || isAdmin();
export const canCreateCustomer = (): boolean => !isRequireAdminToCreateCustomer() || isAdmin();
export const canDeliverOnInvoice = (): boolean => !isRequireAdminToDeliverInvoice() || isAdmin();

export function hasProtectedActions(): boolean {
  return isRequireAdminForSettings() || isRequireAdminToCreateCustomer() || isRequireAdminToDeliverInvoice();
}

export function verifyAdminPin(pin: string): boolean {
  return !hasAdminPin() || matchesAdminPin(pin);
}

/** False, and nothing changes, when the PIN is wrong. */
export function elevateToAdmin(pin: string): boolean {
  if (!verifyAdminPin(pin)) return false;
  isUnlocked = true;
  stateListeners.notify(isAdmin());
  return true;
}

export function surrenderAdmin(): void {
  isUnlocked = false;
  stateListeners.notify(isAdmin());
}

/** The app bar's admin action owns the dialog; without it on the screen nobody hears the request. */
export function openAdminPinDialog(request: Omit<AdminPinDialogRequest, "open"> = {}): void {
  dialogListeners.notify({ ...request, open: true });
}

export function closeAdminPinDialog(): void {
  dialogListeners.notify({ open: false });
}

/** The one way into the settings screen: it asks for the PIN where the settings demand it. */
export function navigateToSettings(section?: SettingsSectionId): void {
  if (!navigationRef.isReady()) return;
  const open = () => navigationRef.navigate("Settings", section ? { section } : {});
  if (canAccessSettings()) open();
  else openAdminPinDialog({ onSuccess: open });
}

const ADMIN_TAGS: readonly SettingsSavedTag[] = ["admin", "qrImport", "settings"];

onSettingsSaved((tag) => {
  if (!ADMIN_TAGS.includes(tag)) return;
  // A PIN that is set later starts in user mode.
  if (!hasAdminPin()) isUnlocked = false;
  stateListeners.notify(isAdmin());
});
