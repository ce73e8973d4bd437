/*
 * Describes the shape of the state that the app store holds and gives its starting values.
 * `AppState` has four branches, and each is a slice of its own in the store, filled by the
 * dispatch functions there. Those merge only the top level of a branch, so a nested record such as
 * `sync.sse` or `printer.zplPrinters` is replaced whole. `INITIAL_APP_STATE` takes the remote part
 * of the customer display from `NO_REMOTE_DISPLAY`, so a fresh start and a reset give the same
 * remote fields.
 */
import type { ZplPrinterConfig } from "./settings/zpl-printer";
/** What engines tell screens. The engines own the meaning; here stand the fields and what they hold at start. */

export interface WarningState {
  tseError: boolean;
  syncError: boolean;
  /** A day closing is due. */
  reportDue: boolean;
}

/**
 * One entry of `sync.syncers`. That record is handed in whole, so a worker left out of the next
 * dispatch vanishes from the state.
 */
export interface SyncWorkerSnapshot {
  name: string;
  state: "idle" | "running" | "error";
  running: boolean;
  detail: string;
  lastError: string | null;
  lastOkAt: number | null;
  pendingRerun: boolean;
  /** Pictures to fetch or receipts to upload; only those workers give it. */
  pendingCount?: number | null;
  nextPollAt?: number | null;
}

/**
 * Replaced as one record by `dispatchSyncSse`; null or undefined given there leaves the last
 * record standing.
 */
export interface SseSnapshot {
  state: "disconnected" | "connecting" | "connected" | "reconnecting" | "error" | "unsupported";
  connected: boolean;
  lastConnectedAt: number | null;
  lastHeartbeatAt: number | null;
  lastEventAt: number | null;
  lastError: string | null;
  posterminalId: number | string | null;
  terminalName: string;
}

/** Counts as the server sent them: numbers, or the texts they are stored as. */
export interface LastInitInfo {
  product_count: number | string;
  category_count: number | string;
  customer_count: number | string;
  deletedEntity_count: number | string;
  version: string | null;
  companyName: string;
}

/**
 * `dispatchSyncCounts` lays the given counts over the present ones, so a caller may send `{
 * products: 5 }` alone and the other four stay.
 */
export interface SyncCounts {
  categories: number;
  products: number;
  customers: number;
  pictures: number;
  pendingPictures: number;
}

export interface SyncState {
  phase: "idle" | "syncing";
  error: string | null;
  running: boolean;
  polling: boolean;
  imagesRunning: boolean;
  configured: boolean;
  enabled: boolean;
  /**
   * In `dispatchSyncConnection` a null host, port or mandantId becomes "", while a field left out
   * keeps its value.
   */
  host: string;
  port: string;
  mandantId: string;
  detail: string;
  lastOkAt: number | null;
  lastInit: LastInitInfo;
  /**
   * The reducer compares by reference: a record changed in place and dispatched again counts as
   * unchanged, and the `sync` object stays the same. Hand in a new record to make the change
   * visible to whoever compares.
   */
  syncers: Record<string, SyncWorkerSnapshot>;
  /** Unsigned decimal texts of any length, never numbers. */
  cursors: Record<string, string>;
  sse: SseSnapshot;
  counts: SyncCounts;
  /** Raised whenever the local catalog changed. */
  catalogGeneration: number;
}

export type PrinterPhase = "idle" | "connecting" | "connected" | "disconnected" | "error";

export interface ZplPrinterStatus extends ZplPrinterConfig {
  /** Where the printer is, as text for people. */
  target: string;
  phase: PrinterPhase;
  connected: boolean;
  online: boolean;
  lastOkAt: number | null;
  lastError: string | null;
  productName: string;
  serial: string;
  firmware: string;
  paperOut: boolean;
  headOpen: boolean;
  paused: boolean;
  ribbonOut: boolean;
  overTemp: boolean;
  formatsInBuffer: number;
}

export interface PrinterState {
  configured: boolean;
  connected: boolean;
  online: boolean;
  ip: string;
  /**
   * Null given to `dispatchPrinterConfig` brings back "8008", but an empty text is kept, since
   * `??` replaces only null and undefined.
   */
  port: string;
  phase: PrinterPhase;
  lastError: string | null;
  lastOkAt: number | null;
  coverOpen: boolean;
  /**
   * Null from `dispatchPrinterPaper` is stored as "ok", so this field can't tell an unknown paper
   * state from a good one.
   */
  paper: "ok" | "near_end" | "end";
  drawerOpen: boolean;
  battery: number | null;
  batteryLevel: "ok" | "low" | null;
  productName: string;
  serial: string;
  admin: string;
  location: string;
  rawStatus: number;
  zplPrinters: ZplPrinterStatus[];
}

export interface CustomerDisplayLineSnapshot {
  id: string;
  productId: string | null;
  sku: string | null;
  imghash: string | null;
  name: string;
  qty: number;
  unitPrice: number | null;
  basePrice: number | null;
  rebatePct: number;
  taxRate: number;
  grossTotal: number | null;
  total: number | null;
}

export interface CustomerDisplayReceiptSnapshot {
  id: string;
  currency: string;
  total: number;
  rebateSaved: number;
  rebatePct: number;
  customerNumber: string | null;
  externalOrderNumber: string | null;
  taxes: { rate: number; amount: number }[];
  lines: CustomerDisplayLineSnapshot[];
}

/**
 * The part common to both kinds of payment. `mode` tells them apart: check it for "cash" before
 * reading `change` and for "card" before reading `processing`.
 */
interface CheckoutStateBase {
  receiptId: string;
  currency: string;
  total: number;
}

/** What the customer sees while paying. */
export type CustomerDisplayCheckoutState =
  | (CheckoutStateBase & {
      mode: "cash";
      amountGiven: number;
      /** Null while the amount does not cover the total. */
      change: number | null;
    })
  | (CheckoutStateBase & {
      mode: "card";
      /** The customer may smooth the total. */
      canModifyTotal: boolean;
      processing: boolean;
    });

export interface CustomerDisplayPaidReceiptState {
  receiptId: string;
  paymentMethod: string;
  /** What the printing side renders the receipt from. */
  renderRequest: unknown;
}

export interface CustomerDisplayTarget {
  posterminalId: number | string;
  name: string;
  role: string;
  online: boolean;
}

export interface CustomerDisplayState {
  /** This till runs as a customer display. */
  passiveMode: boolean;
  /**
   * The eight `remote` fields from here on belong together: `dispatchRemoteCustomerDisplay` writes
   * no others, and the reset sets all of them at once.
   */
  remoteDisplayOn: boolean;
  remoteReceipt: CustomerDisplayReceiptSnapshot | null;
  remoteCheckout: CustomerDisplayCheckoutState | null;
  remotePaidReceipt: CustomerDisplayPaidReceiptState | null;
  remoteSourceTerminalId: number | string | null;
  remoteSourceTerminalName: string;
  remoteUpdatedAt: number | string | null;
  /**
   * May arrive as text but is stored as a number: "7" becomes 7, and what can't be read as a
   * number becomes 0.
   */
  remoteSeq: number;
  displayOn: boolean;
  /**
   * Always text, while `selfTerminalId` and the ids in `targets` may be numbers. Compare them as
   * text, or "3" and 3 count as different.
   */
  targetTerminalId: string;
  selfTerminalId: number | string | null;
  targets: CustomerDisplayTarget[];
  targetsLoading: boolean;
  targetsError: string | null;
  lastUplinkAt: number | null;
  lastUplinkError: string | null;
  uplinkSending: boolean;
}

/**
 * The keys are also the prefixes of the action types: `printer/setPrinterPaper` changes only the
 * printer branch. A new branch needs starting values below and a reducer in the store.
 */
export interface AppState {
  state: WarningState;
  sync: SyncState;
  printer: PrinterState;
  customerDisplay: CustomerDisplayState;
}

/**
 * Also the payload of `resetRemoteCustomerDisplay`, so a remote field missing here would survive
 * the reset. `satisfies` checks the fields against the state without demanding the till's own
 * ones.
 */
export const NO_REMOTE_DISPLAY = {
  remoteDisplayOn: true,
  remoteReceipt: null,
  remoteCheckout: null,
  remotePaidReceipt: null,
  remoteSourceTerminalId: null,
  remoteSourceTerminalName: "",
  remoteUpdatedAt: null,
  remoteSeq: 0,
} satisfies Partial<CustomerDisplayState>;

/**
 * Each reducer takes its branch from here as its first state. Reducers copy a branch before
 * changing it, so these objects keep their values.
 */
export const INITIAL_APP_STATE: AppState = {
  state: { tseError: false, syncError: false, reportDue: false },
  sync: {
    phase: "idle",
    error: null,
    running: false,
    polling: false,
    imagesRunning: false,
    configured: false,
    enabled: false,
    host: "",
    port: "",
    mandantId: "",
    detail: "",
    lastOkAt: null,
    lastInit: {
      product_count: 0,
      category_count: 0,
      customer_count: 0,
      deletedEntity_count: 0,
      version: null,
      companyName: "",
    },
    syncers: {},
    cursors: {},
    sse: {
      state: "disconnected",
      connected: false,
      lastConnectedAt: null,
      lastHeartbeatAt: null,
      lastEventAt: null,
      lastError: null,
      posterminalId: null,
      terminalName: "",
    },
    counts: { categories: 0, products: 0, customers: 0, pictures: 0, pendingPictures: 0 },
    catalogGeneration: 0,
  },
  printer: {
    configured: false,
    connected: false,
    online: false,
    ip: "",
    port: "8008",
    phase: "idle",
    lastError: null,
    lastOkAt: null,
    coverOpen: false,
    paper: "ok",
    drawerOpen: false,
    battery: null,
    batteryLevel: null,
    productName: "",
    serial: "",
    admin: "",
    location: "",
    rawStatus: 0,
    zplPrinters: [],
  },
  customerDisplay: {
    passiveMode: false,
    ...NO_REMOTE_DISPLAY,
    displayOn: true,
    targetTerminalId: "",
    selfTerminalId: null,
    targets: [],
    targetsLoading: false,
    targetsError: null,
    lastUplinkAt: null,
    lastUplinkError: null,
    uplinkSending: false,
  },
};
