import { beforeEach, describe, expect, it } from "vitest";
import { closeDatabase } from "../database";
import { getSetting, onSettingsSaved, setSetting } from "../settings-store";
import {
  clearLastInitCounts,
  getBoundSyncShop,
  getLastInitCounts,
  getSyncCursors,
  hasCompanyUuidMismatch,
  hasSyncShopChanged,
  isPendingShopWipe,
  isSyncEnabled,
  saveSyncSettings,
  setBoundSyncShop,
  setCompanyUuidBlocked,
  setLastInitCounts,
  setPendingShopWipe,
  setSyncCompanyUuid,
} from "./sync";

let tags: string[] = [];
onSettingsSaved((tag) => tags.push(tag));

beforeEach(() => {
  closeDatabase();
  tags = [];
});

const UNPAIRED = { syncauthtoken: "", syncmandantid: "" };
const PAIRED_WITH_A = { synchost: "a.de", syncport: "443", syncauthtoken: "t" };

describe("shop binding", () => {
  it("binds a new till to the first shop it is paired with", () => {
    saveSyncSettings({ synchost: " A.de ", syncport: "443" });
    expect(getBoundSyncShop()).toEqual({ host: "", mandantId: "" });
    saveSyncSettings({ syncauthtoken: "t", syncmandantid: " 2 " });
    expect([getBoundSyncShop(), isPendingShopWipe(), tags]).toEqual([
      { host: "a.de", mandantId: "2" },
      false,
      ["sync", "sync"],
    ]);
  });

  it.each([
    ["inferred", () => {}],
    ["stored", () => setBoundSyncShop("a.de", "2")],
  ])("demands a wipe for another server and keeps it through later saves, with an %s binding", (_name, bind) => {
    for (const [key, value] of Object.entries(PAIRED_WITH_A)) setSetting(key, value);
    setSetting("syncmandantid", "2");
    bind();
    setCompanyUuidBlocked(true);
    saveSyncSettings({ synchost: "b.de", syncauthtoken: "u" });
    expect([isPendingShopWipe(), getSetting("syncmandantid"), getSetting("synccompanyuuidblocked")]).toEqual([
      true,
      "",
      "",
    ]);
    saveSyncSettings({ syncport: "444" });
    saveSyncSettings({ synchost: "b.de", syncport: "445", synccert: "" });
    expect(isPendingShopWipe()).toBe(true);
    // What the first sync with the new shop does after its wipe.
    setBoundSyncShop("b.de", "1");
    setPendingShopWipe(false);
    saveSyncSettings({ syncport: "446" });
    expect([isPendingShopWipe(), getBoundSyncShop().host]).toEqual([false, "b.de"]);
  });

  it("demands a wipe for another shop on the same server and keeps it through later saves", () => {
    saveSyncSettings({ ...PAIRED_WITH_A, syncmandantid: "2" });
    saveSyncSettings({ syncauthtoken: "u", syncmandantid: "3" });
    saveSyncSettings({ syncport: "444" });
    expect([isPendingShopWipe(), getBoundSyncShop().mandantId]).toEqual([true, "2"]);
    saveSyncSettings({ syncmandantid: "2" });
    expect(isPendingShopWipe()).toBe(false);
  });

  it("remembers the shop when the till is unpaired", () => {
    for (const [key, value] of Object.entries(PAIRED_WITH_A)) setSetting(key, value);
    saveSyncSettings({ synchost: "a.de", syncauthtoken: "", syncmandantid: "" });
    expect(getBoundSyncShop()).toEqual({ host: "a.de", mandantId: "1" });
    saveSyncSettings({ synchost: "b.de", syncauthtoken: "u" });
    expect(isPendingShopWipe()).toBe(true);
  });

  it.each<[string, Parameters<typeof saveSyncSettings>[0][]]>([
    ["leads to another shop, is unpaired and paired again", [{ synchost: "b.de", syncauthtoken: "u" }, UNPAIRED]],
    ["is unpaired and gets another address", [UNPAIRED, { synchost: "b.de" }]],
  ])("an old till without a stored binding that %s still knows whose goods it has", (_name, saves) => {
    for (const [key, value] of Object.entries(PAIRED_WITH_A)) setSetting(key, value);
    saves.forEach(saveSyncSettings);
    saveSyncSettings({ synchost: "b.de", syncauthtoken: "v" });
    expect([isPendingShopWipe(), getBoundSyncShop().host]).toEqual([true, "a.de"]);
  });

  it("an old till that was unpaired before bindings were stored keeps its shop when the address changes", () => {
    for (const [key, value] of [
      ["synchost", "a.de"],
      ["lastInitAt", "1"],
    ] as const)
      setSetting(key, value);
    saveSyncSettings({ synchost: "b.de" });
    saveSyncSettings({ syncauthtoken: "u" });
    expect(isPendingShopWipe()).toBe(true);
  });

  it.each([
    [" A.DE ", "2", false],
    ["a.de", "3", true],
    ["a.de", " ", false],
    ["", "3", false],
    ["b.de", "2", true],
  ])("takes host %j with shop %j as changed: %s", (synchost, syncmandantid, changed) => {
    expect(hasSyncShopChanged({ synchost, syncmandantid }, { host: "a.de", mandantId: "2" })).toBe(changed);
    expect(hasSyncShopChanged({ synchost, syncmandantid }, { host: "", mandantId: "" })).toBe(false);
  });
});

describe("bookkeeping", () => {
  it("keeps cursors as texts of any length", () => {
    const cursor = "1234567890123456789012345";
    setSetting("lastChangedProduct", cursor);
    setSetting("lastChangedCustomer", "");
    expect(getSyncCursors()).toEqual({
      lastChangedProduct: cursor,
      lastChangedCategory: "0",
      lastChangedCustomer: "0",
      lastChangedDeletedEntity: "0",
    });
  });

  it("updates counts alone, takes over the server's shop, and announces nothing", () => {
    setLastInitCounts({ product_count: 1, version: " 4.2 ", companyName: "Laden", mandantId: 7 });
    setLastInitCounts({ product_count: 12 });
    expect(getLastInitCounts()).toEqual({
      product_count: "12",
      category_count: "0",
      customer_count: "0",
      deletedEntity_count: "0",
      version: "4.2",
      companyName: "Laden",
      at: expect.any(Number),
    });
    expect(getSetting("syncmandantid")).toBe("7");
    clearLastInitCounts();
    expect(getLastInitCounts()).toMatchObject({ product_count: "0", version: "", at: null });
    expect(tags).toEqual([]);
  });

  it("compares company ids regardless of case and blanks", () => {
    expect(hasCompanyUuidMismatch("X")).toBe(false);
    setSyncCompanyUuid(" AB-1 ");
    expect([" ab-1", "", null, "ab-2"].map(hasCompanyUuidMismatch)).toEqual([false, false, false, true]);
  });

  it("is on unless switched off", () => {
    const states = ["", "false", "0"].map((stored) => {
      setSetting("syncenabled", stored);
      return isSyncEnabled();
    });
    expect(states).toEqual([true, true, false]);
  });
});
