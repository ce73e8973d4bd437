import { CUSTOMER_DISPLAY_KEYS, getSetting, saveSettings } from "../settings-store";
import { toFlagText, toTrimmedText } from "./values";

/** This till runs as a passive customer display. */
export function isCustomerDisplayMode(): boolean {
  return getSetting(CUSTOMER_DISPLAY_KEYS.mode) === "1";
}

export function setCustomerDisplayMode(flag: boolean): void {
  saveSettings("customerdisplay", [[CUSTOMER_DISPLAY_KEYS.mode, toFlagText(Boolean(flag))]]);
}

/** On a selling till: its customer display is switched on, which it is until someone switches it off. */
export function isCustomerDisplayOn(): boolean {
  return getSetting(CUSTOMER_DISPLAY_KEYS.displayOn) !== "0";
}

export function setCustomerDisplayOn(flag: boolean): void {
  saveSettings("customerdisplay", [[CUSTOMER_DISPLAY_KEYS.displayOn, toFlagText(Boolean(flag))]]);
}

/** Terminal id of the display that a selling till addresses; empty for every display. */
export function getCustomerDisplayTargetId(): string {
  return getSetting(CUSTOMER_DISPLAY_KEYS.targetTerminalId).trim();
}

export function setCustomerDisplayTargetId(id: string | null | undefined): void {
  saveSettings("customerdisplay", [[CUSTOMER_DISPLAY_KEYS.targetTerminalId, toTrimmedText(id ?? "")]]);
}
