/*
 * Checks which card readers a till takes for its own, as `listReaders` shows them, and where the
 * till keeps the id it gives itself. The settings are the state that the steps share: emptying one
 * with `forget` makes the till lose that piece of knowledge, and the next listing or start has to
 * manage with the rest.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { getPlatform, installPlatform } from "../platform/platform";
import { resetTill } from "../sales/testing";
import { announceDatabaseReplaced } from "../storage/database-replaced";
import { setSumUpReaderId } from "../storage/settings/sumup";
import { getSetting, SUMUP_KEYS, setSetting, TSE_KEYS } from "../storage/settings-store";
import { openCardShop } from "../testing/card-shop";
import { getOrCreateDemoCashRegisterId, READER_OWNERSHIP_METADATA_KEY } from "./reader-ownership";
import { listReaders, updateReader } from "./readers";
import { startSumUpService } from "./service";

const usual = getPlatform();

function forget(...keys: string[]): void {
  for (const key of keys) setSetting(key, "");
}

beforeEach(() => {
  vi.spyOn(console, "log").mockImplementation(() => {});
  resetTill();
  forget(SUMUP_KEYS.ownerId, SUMUP_KEYS.pairedReaders, SUMUP_KEYS.readerId, TSE_KEYS.cashRegisterId);
  announceDatabaseReplaced();
});
afterEach(() => {
  installPlatform(usual);
  vi.restoreAllMocks();
});

test("a till whose serial number is set or corrected keeps its card reader, and sees none of another till", async () => {
  const shop = await openCardShop();
  // The second serial number corrects the first, and the reader has to survive both changes.
  for (const serial of ["KASE-1", "KASSE-1"]) {
    setSetting(TSE_KEYS.cashRegisterId, serial);
    await expect(listReaders()).resolves.toMatchObject([{ id: shop.readerId }]);
  }
  // It bears the new id from now on, also for a till that has forgotten what it paired.
  forget(SUMUP_KEYS.pairedReaders);
  await expect(listReaders()).resolves.toHaveLength(1);
  // Paired from elsewhere, as the demo's is, it has only been seen here.
  setSetting(TSE_KEYS.cashRegisterId, "KASSE-01");
  await expect(listReaders()).resolves.toHaveLength(1);
  forget(SUMUP_KEYS.pairedReaders);
  setSetting(TSE_KEYS.cashRegisterId, "KASSE-2");
  // With neither the list nor a matching id, nothing ties the reader to this till any more.
  await expect(listReaders()).resolves.toEqual([]);
  await shop.close();
});

test.each([true, false])("the id that a till gives itself outlives a start; in the page's storage: %s", (isLocal) => {
  const kept = new Map<string, string>();
  // `set` needs its map as `this`, hence the `bind`; a missing key gives null, as in a browser's
  // storage.
  const localStorage = { getItem: (key: string) => kept.get(key) ?? null, setItem: kept.set.bind(kept) };
  if (isLocal) installPlatform({ ...usual, localStorage });
  const id = getOrCreateDemoCashRegisterId();
  announceDatabaseReplaced();
  expect([getOrCreateDemoCashRegisterId(), id.length]).toEqual([id, 30]);
  // The id is kept in one place: the page's storage where there is one, otherwise the settings.
  expect([kept.get(READER_OWNERSHIP_METADATA_KEY), getSetting(SUMUP_KEYS.ownerId)]).toEqual(
    isLocal ? [id, ""] : [undefined, id],
  );
});

test("a reader chosen before the till kept a list is its own; one that another till's settings bring isn't", async () => {
  const shop = await openCardShop();
  // The foreign id in the metadata rules out that the reader is recognised by it.
  await updateReader(shop.readerId, { metadata: { [READER_OWNERSHIP_METADATA_KEY]: "former" } });
  forget(SUMUP_KEYS.pairedReaders, SUMUP_KEYS.readerId);
  startSumUpService();
  // Chosen after a start that found no reader, it isn't adopted by the next start.
  setSumUpReaderId(shop.readerId);
  startSumUpService();
  await expect(listReaders()).resolves.toEqual([]);
  // Now the list is unset while a reader is chosen, and the same start adopts it.
  forget(SUMUP_KEYS.pairedReaders);
  startSumUpService();
  await expect(listReaders()).resolves.toMatchObject([{ id: shop.readerId }]);
  await shop.close();
});
