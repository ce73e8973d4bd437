import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { resetTill } from "../sales/testing";
import { setSetting, TSE_KEYS } from "../storage/settings-store";
import { openCardShop } from "../testing/card-shop";
import { listReaders } from "./readers";

const kept = new Map<string, string>();

beforeEach(() => {
  vi.spyOn(console, "log").mockImplementation(() => {});
  vi.stubGlobal("localStorage", { getItem: (key: string) => kept.get(key) ?? null, setItem: kept.set.bind(kept) });
});
afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

test("a till whose serial number is set or corrected keeps its card reader, and sees none of another till", async () => {
  resetTill();
  setSetting(TSE_KEYS.cashRegisterId, "");
  const shop = await openCardShop();
  for (const serial of ["KASE-1", "KASSE-1"]) {
    setSetting(TSE_KEYS.cashRegisterId, serial);
    await expect(listReaders()).resolves.toMatchObject([{ id: shop.readerId }]);
  }
  // It bears the new id from now on, also for a till that has forgotten what it paired.
  await vi.waitFor(async () => {
    kept.clear();
    await expect(listReaders()).resolves.toHaveLength(1);
  });
  // Paired from elsewhere, as the demo's is, it has only been seen here.
  setSetting(TSE_KEYS.cashRegisterId, "KASSE-01");
  await expect(listReaders()).resolves.toHaveLength(1);
  kept.clear();
  setSetting(TSE_KEYS.cashRegisterId, "KASSE-2");
  await expect(listReaders()).resolves.toEqual([]);
  await shop.close();
});
