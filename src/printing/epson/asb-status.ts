/** The bits of the status word that Epson's printers send by themselves, and with every answer of their web service. */
export const ASB_STATUS = {
  NO_RESPONSE: 0x1,
  PRINT_SUCCESS: 0x2,
  DRAWER_KICK: 0x4,
  BATTERY_OFFLINE: 0x4,
  OFF_LINE: 0x8,
  COVER_OPEN: 0x20,
  PAPER_FEED: 0x40,
  PANEL_SWITCH: 0x200,
  MECHANICAL_ERR: 0x400,
  AUTOCUTTER_ERR: 0x800,
  UNRECOVER_ERR: 0x2000,
  AUTORECOVER_ERR: 0x4000,
  RECEIPT_NEAR_END: 0x20000,
  RECEIPT_END: 0x80000,
  WAIT_REMOVE_LABEL: 0x1000000,
  NO_LABEL: 0x4000000,
  BUZZER: 0x1000000,
  SPOOLER_IS_STOPPED: 0x80000000,
} as const;

export interface PrinterCondition {
  online: boolean;
  coverOpen: boolean;
  paper: "ok" | "near_end" | "end";
  drawerOpen: boolean;
}

export function readStatusWord(word: number): PrinterCondition {
  const has = (bits: number) => (word & bits) !== 0;
  return {
    online: !has(ASB_STATUS.NO_RESPONSE | ASB_STATUS.OFF_LINE),
    coverOpen: has(ASB_STATUS.COVER_OPEN),
    paper: has(ASB_STATUS.RECEIPT_END) ? "end" : has(ASB_STATUS.RECEIPT_NEAR_END) ? "near_end" : "ok",
    // The drawers sold with these printers close a contact when shut.
    drawerOpen: !has(ASB_STATUS.DRAWER_KICK),
  };
}
