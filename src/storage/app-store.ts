import { configureStore, type UnknownAction } from "@reduxjs/toolkit";
import {
  type AppState,
  type CustomerDisplayState,
  INITIAL_APP_STATE,
  NO_REMOTE_DISPLAY,
  type PrinterState,
  type SyncCounts,
  type SyncState,
} from "./app-state";

export type * from "./app-state";

type SliceName = keyof AppState;
type Maybe<Value> = Value | null | undefined;
/** A field may be given as null; each operation says what that means. */
type Given<State> = Maybe<{ [Field in keyof State]?: State[Field] | null }>;

/** Plain merging reducers: a drafting library would freeze the records that engines hand in and go on changing. */
function createReducer<Name extends SliceName>(name: Name) {
  return (state: AppState[Name] = INITIAL_APP_STATE[name], action: UnknownAction): AppState[Name] => {
    if (!action.type.startsWith(`${name}/`)) return state;
    const changes = action.payload as Partial<AppState[Name]>;
    const changed = (Object.keys(changes) as (keyof AppState[Name])[]).some((field) => state[field] !== changes[field]);
    return changed ? { ...state, ...changes } : state;
  };
}

export const store = configureStore({
  reducer: {
    state: createReducer("state"),
    sync: createReducer("sync"),
    printer: createReducer("printer"),
    customerDisplay: createReducer("customerDisplay"),
  },
  // Both walk through the whole state at every dispatch.
  middleware: (getDefault) => getDefault({ serializableCheck: false, immutableCheck: false }),
});

function change<Name extends SliceName>(name: Name, action: string, changes: Partial<AppState[Name]>): void {
  store.dispatch({ type: `${name}/${action}`, payload: changes });
}

/** Takes the given fields that have a rule, each through its rule. */
function convertGiven<State>(
  fields: Given<State>,
  rules: { [Field in keyof State]?: (value: never) => State[Field] },
): Partial<State> {
  const changes: Partial<State> = {};
  for (const field of Object.keys(rules) as (keyof State)[]) {
    const value = fields?.[field];
    if (value !== undefined) changes[field] = (rules[field] as (value: unknown) => State[keyof State])(value);
  }
  return changes;
}

function withoutUndefined<Fields extends object>(fields: Maybe<Fields>): Partial<Fields> {
  return Object.fromEntries(Object.entries(fields ?? {}).filter(([, value]) => value !== undefined)) as Partial<Fields>;
}

const orEmpty = (value: string | null) => value ?? "";
const orNull = <Value>(value: Value | null) => value;
const toNumber = (value: unknown) => Number(value) || 0;

export const setTseError = (flag: unknown) => change("state", "setTseError", { tseError: Boolean(flag) });
export const setSyncError = (flag: unknown) => change("state", "setSyncError", { syncError: Boolean(flag) });
export const setReportDue = (flag: unknown) => change("state", "setReportDue", { reportDue: Boolean(flag) });

export const dispatchSyncCounts = (counts: Maybe<Partial<SyncCounts>>) =>
  change("sync", "setSyncCounts", { counts: { ...store.getState().sync.counts, ...withoutUndefined(counts) } });
export const dispatchSyncPhase = (phase: Maybe<SyncState["phase"]>) =>
  change("sync", "setSyncPhase", { phase: phase ?? "idle" });
export const dispatchSyncErrorState = (error: Maybe<string>) =>
  change("sync", "setSyncErrorState", { error: error ?? null });
export const dispatchSyncRunning = (flag: unknown) => change("sync", "setSyncRunning", { running: Boolean(flag) });
export const dispatchSyncPolling = (flag: unknown) => change("sync", "setSyncPolling", { polling: Boolean(flag) });
export const dispatchSyncImagesRunning = (flag: unknown) =>
  change("sync", "setSyncImagesRunning", { imagesRunning: Boolean(flag) });
export const dispatchSyncConnection = (
  fields: Given<Pick<SyncState, "host" | "port" | "mandantId" | "configured" | "enabled">>,
) =>
  change(
    "sync",
    "setSyncConnection",
    convertGiven<SyncState>(fields, {
      host: orEmpty,
      port: orEmpty,
      mandantId: orEmpty,
      configured: Boolean,
      enabled: Boolean,
    }),
  );
export const dispatchSyncDetail = (detail: Maybe<string>) => change("sync", "setSyncDetail", { detail: detail ?? "" });
export const dispatchSyncLastOkAt = (time: Maybe<number>) =>
  change("sync", "setSyncLastOkAt", { lastOkAt: time ?? null });
export const dispatchSyncLastInit = (lastInit: Maybe<SyncState["lastInit"]>) =>
  change("sync", "setSyncLastInit", lastInit ? { lastInit } : {});
export const dispatchSyncSyncers = (syncers: Maybe<SyncState["syncers"]>) =>
  change("sync", "setSyncSyncers", syncers ? { syncers } : {});
export const dispatchSyncCursors = (cursors: Maybe<SyncState["cursors"]>) =>
  change("sync", "setSyncCursors", cursors ? { cursors } : {});
export const dispatchSyncSse = (sse: Maybe<SyncState["sse"]>) => change("sync", "setSyncSse", sse ? { sse } : {});
export const dispatchCatalogGeneration = () =>
  change("sync", "bumpCatalogGeneration", { catalogGeneration: store.getState().sync.catalogGeneration + 1 });

export const dispatchPrinterStatus = (status: Maybe<Partial<PrinterState>>) =>
  change("printer", "setPrinterStatus", withoutUndefined(status));
export const dispatchPrinterConfig = (fields: Given<Pick<PrinterState, "ip" | "port" | "configured">>) =>
  change(
    "printer",
    "setPrinterConfig",
    convertGiven<PrinterState>(fields, {
      ip: orEmpty,
      port: (port: string | null) => port ?? "8008",
      configured: Boolean,
    }),
  );
export const dispatchPrinterPaper = (paper: Maybe<PrinterState["paper"]>) =>
  change("printer", "setPrinterPaper", { paper: paper ?? "ok" });
export const dispatchZplPrintersStatus = (statuses: Maybe<PrinterState["zplPrinters"]>) =>
  change("printer", "setZplPrintersStatus", { zplPrinters: Array.isArray(statuses) ? statuses : [] });

export const dispatchCustomerDisplayState = (fields: Maybe<Partial<CustomerDisplayState>>) =>
  change("customerDisplay", "setCustomerDisplayState", withoutUndefined(fields));
export const dispatchCustomerDisplayTargets = (targets: Maybe<CustomerDisplayState["targets"]>) =>
  change("customerDisplay", "setCustomerDisplayTargets", { targets: Array.isArray(targets) ? targets : [] });
/** Takes what another till sent, so the sequence number may still be text. */
export const dispatchRemoteCustomerDisplay = (
  fields: Given<Omit<CustomerDisplayState, "remoteSeq"> & { remoteSeq: number | string }>,
) =>
  change(
    "customerDisplay",
    "setRemoteCustomerDisplay",
    convertGiven<CustomerDisplayState>(fields as Given<CustomerDisplayState>, {
      remoteDisplayOn: Boolean,
      remoteReceipt: orNull,
      remoteCheckout: orNull,
      remotePaidReceipt: orNull,
      remoteSourceTerminalId: orNull,
      remoteSourceTerminalName: orEmpty,
      remoteUpdatedAt: orNull,
      remoteSeq: toNumber,
    }),
  );
export const resetRemoteCustomerDisplay = () =>
  change("customerDisplay", "resetRemoteCustomerDisplay", NO_REMOTE_DISPLAY);
