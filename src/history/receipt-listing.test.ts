/*
 * Checks how receipt lists keep their order when answers, new sales and searches overlap, and how
 * a receipt's status and time are put into words. The first test drives PagedList with promises
 * that it answers by hand, so it decides which answer comes late. The next two sell on the till,
 * which is reset before each test, and read the result through ReceiptListing. The last is a table
 * of receipts and German labels.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { createReconciliation } from "../sales/reconciliation";
import { openReceiptWith, payCash, resetTill } from "../sales/testing";
import type { Receipt } from "../sales/types";
import { getDatabase } from "../storage/database";
import { PagedList } from "./paged-list";
import { ReceiptListing } from "./receipt-listing";
import { receiptStatusLabel, receiptWhen } from "./receipt-texts";

beforeEach(resetTill);

test("an answer to an older question is dropped, also that of a next page", async () => {
  const list = new PagedList<number>("");
  const answers: ((items: number[]) => void)[] = [];
  const read = () =>
    new Promise<{ items: number[]; hasMore: boolean }>((resolve) => {
      answers.push((items) => resolve({ items, hasMore: true }));
    });
  // Both questions are open at once. The second is answered first, and the [9] of the first then
  // comes too late to replace [1, 2].
  const [older, newer] = [list.load(read), list.load(read)];
  answers[1]!([1, 2]);
  answers[0]!([9]);
  await Promise.all([older, newer]);
  // Two calls in a row share one read: two answers from the loads and one from here make three.
  const more = [list.loadMore(), list.loadMore()];
  expect(answers).toHaveLength(3);
  answers[2]!([3]);
  await Promise.all(more);
  expect(list.getState().items).toEqual([1, 2, 3]);
  // Clearing while a page is on its way must win, so the [4] isn't appended and hasMore ends as
  // false.
  const late = list.loadMore();
  list.clear();
  answers[3]!([4]);
  await late;
  expect(list.getState()).toMatchObject({ items: [], hasMore: false });
});

test("a list that is read anew stays as long as it was, with what has arrived", async () => {
  for (let count = 0; count < 90; count++) payCash(openReceiptWith());
  const listing = new ReceiptListing();
  await listing.load();
  await listing.pages.loadMore();
  // Sold after two pages were read. It has to come first in the list, which still holds 80 of the
  // 91 receipts.
  const { id } = payCash(openReceiptWith());
  await listing.load();
  const { items, hasMore } = listing.pages.getState();
  expect([items.length, items[0]!.id, hasMore]).toEqual([80, id, true]);
});

test("a search begins with a word of three letters, reaches closed days, and gives the list back", async () => {
  const closed = payCash(openReceiptWith({ name: "Kräutertee" }));
  await createReconciliation();
  const current = payCash(openReceiptWith({ name: "Kaffee" }));
  const listing = new ReceiptListing();
  const ids = () => listing.pages.getState().items.map(({ id }) => id);
  await listing.load();
  expect(ids()).toEqual([current.id]);
  listing.toggleSearch();
  expect(ids()).toEqual([]);
  // Watched from here on, so the queries of the first load don't count. Neither "K" nor "Kr te"
  // has a word of three letters.
  const query = vi.spyOn(getDatabase(), "executeAsync");
  for (const text of ["K", "Kr te"]) listing.type(text);
  await vi.waitFor(() => expect(listing.pages.getState().isSettled).toBe(true));
  expect(query).not.toHaveBeenCalled();
  // "krä" is long enough to start the search, and "te" goes along. Kräutertee matches both,
  // whatever their order and case.
  listing.type("te krä");
  await vi.waitFor(() => expect(ids()).toEqual([closed.id]));
  listing.toggleSearch();
  await vi.waitFor(() => expect(ids()).toEqual([current.id]));
});

// An invoice drops the status, an empty status counts as open, and one without a text of its own
// is shown with a capital.
test.each([
  [{ status: "paid", paymentMethod: "cash" }, "Bezahlt · Bar"],
  [{ status: "pending", paymentMethod: "Rechnung" }, "Rechnung"],
  [{ status: "", paymentMethod: null }, "Offen"],
  [{ status: "failed", paymentMethod: null }, "Failed"],
])("%j reads %s", async (receipt, text) => {
  const { t } = await import("../i18n");
  expect(receiptStatusLabel(receipt as Receipt, t)).toBe(text);
  expect(receiptWhen({ completedAt: null, createdAt: "" })).toBe("—");
});
