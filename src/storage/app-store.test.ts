/*
 * Checks the store through its public dispatch functions: how null, undefined and text are
 * converted, what a reset leaves alone, and when subscribers are called. All tests share the one
 * store and nothing resets it between them, so values set by one test are still there in the next.
 */
import { describe, expect, it, vi } from "vitest";
import {
  dispatchCatalogGeneration,
  dispatchCustomerDisplayState,
  dispatchPrinterConfig,
  dispatchPrinterPaper,
  dispatchRemoteCustomerDisplay,
  dispatchSyncConnection,
  dispatchSyncCounts,
  dispatchSyncLastInit,
  dispatchSyncPhase,
  dispatchZplPrintersStatus,
  resetRemoteCustomerDisplay,
  store,
  type ZplPrinterStatus,
} from "./app-store";

/**
 * Reads the state anew at each call, because a change replaces the branch object and a kept
 * reference would show old values.
 */
const slice = <Name extends keyof ReturnType<typeof store.getState>>(name: Name) => store.getState()[name];

describe("app store", () => {
  it("changes the given fields and turns null into each field's empty value", () => {
    dispatchSyncCounts({ products: 5, customers: 2 });
    // An undefined count is dropped before merging, so `products` stays 5.
    dispatchSyncCounts({ pendingPictures: 3, products: undefined });
    expect(slice("sync").counts).toEqual({ categories: 0, products: 5, customers: 2, pictures: 0, pendingPictures: 3 });
    dispatchSyncPhase("syncing");
    dispatchSyncPhase(null);
    dispatchSyncConnection({ host: "shop", enabled: true });
    dispatchSyncConnection({ host: null });
    // Null must leave this very record in place, unlike the phase and the host, which null
    // empties.
    const { lastInit } = slice("sync");
    dispatchSyncLastInit(null);
    expect(slice("sync")).toMatchObject({ phase: "idle", host: "", enabled: true, lastInit });

    dispatchPrinterConfig({ ip: "10.0.0.1", port: "9100", configured: true });
    dispatchPrinterConfig({ ip: null });
    dispatchPrinterPaper(null);
    expect(slice("printer")).toMatchObject({ ip: "", port: "9100", configured: true, paper: "ok" });
    dispatchPrinterConfig({ port: null });
    expect(slice("printer").port).toBe("8008");
  });

  it("takes what another till sent and forgets it without touching this till's own fields", () => {
    dispatchCustomerDisplayState({ passiveMode: true, displayOn: false });
    dispatchRemoteCustomerDisplay({ remoteSeq: "7", remoteDisplayOn: false, remoteSourceTerminalName: "Kasse 1" });
    expect(slice("customerDisplay")).toMatchObject({ remoteSeq: 7, remoteDisplayOn: false });
    // `Number("x")` is NaN, which becomes 0; the name isn't among the given fields and stays.
    dispatchRemoteCustomerDisplay({ remoteSeq: "x" });
    expect(slice("customerDisplay")).toMatchObject({ remoteSeq: 0, remoteSourceTerminalName: "Kasse 1" });
    resetRemoteCustomerDisplay();
    expect(slice("customerDisplay")).toMatchObject({
      passiveMode: true,
      displayOn: false,
      remoteDisplayOn: true,
      remoteSourceTerminalName: "",
    });
  });

  it("tells subscribers of each dispatch and leaves handed-in records changeable", () => {
    const listener = vi.fn();
    const stop = store.subscribe(listener);
    // Counted from here, since the shared store may already have been raised.
    const before = slice("sync").catalogGeneration;
    dispatchCatalogGeneration();
    dispatchCatalogGeneration();
    const status = { id: "zpl-1", online: false } as ZplPrinterStatus;
    dispatchZplPrintersStatus([status]);
    stop();
    // Would throw if the store had frozen the record. The listener's three calls are two
    // generations and one printer status.
    status.online = true;
    expect([slice("sync").catalogGeneration - before, listener.mock.calls.length]).toEqual([2, 3]);
  });
});
