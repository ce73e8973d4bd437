/*
 * Runs the receipt queries against a till database and compares what they return: mapped rows,
 * pages and searches, the upload list and the lists of receipts still lacking TSE data. Helpers
 * create, pay and park receipts, while `writeColumns` puts raw text into single columns to get
 * states such as broken JSON. Two tests work differently: they record the SQL that the queries
 * really send and replay it through EXPLAIN QUERY PLAN, so a changed condition that loses its
 * index fails here.
 */
import { beforeEach, describe, expect, test, vi } from "vitest";
import { getDatabase } from "../storage/database";
import { cancelReceipt, parkReceipt, updateOpenReceiptContent } from "./receipt-lifecycle";
import * as queries from "./receipt-queries";
import { openReceiptWith, payCash, resetTill, writeColumns } from "./testing";

// Exact id lists are compared below, so receipts left over from another test would break them.
beforeEach(resetTill);

/**
 * Sorted by id, so that expectations say which receipts match and not in which order the page
 * shows them.
 */
const search = async (...terms: string[]) =>
  (await queries.queryReceiptsPage({ terms })).items.map((row) => row.id).sort();

// Columns are written raw and only the named fields are compared. A finish of "null" counts as
// none, while "{}" is a finish with empty fields; lines that are broken or no array become an
// empty list instead of an error.
describe("reading a stored row", () => {
  test.each([
    [{ tse_finish_json: "null" }, { tseFinish: null }],
    [
      { tse_finish_json: "{}" },
      { tseFinish: { signatureCounter: "", signatureValue: "", logTime: "", processType: "" } },
    ],
    [{ tse_start_json: '{"transaction_number":7}' }, { tseTransactionNumber: "7" }],
    [{ synced: "TRUE" }, { synced: true }],
    [{ synced: "yes" }, { synced: false }],
    [
      { cash_given: "", payment_method: "" },
      { cashGiven: null, paymentMethod: "" },
    ],
    [{ lines_json: '{"a":1}' }, { lines: [] }],
    [{ lines_json: "broken" }, { lines: [] }],
    [
      { lines_json: '[{"name":{"de":"Tee"},"sku":[{}],"note":{"toString":1},"id":7,"price":3}]' },
      { lines: [{ name: "", sku: "", note: "", id: 7, price: 3 }] },
    ],
    [{ lines_json: '[{"note":" "},{"note":" abc "}]', tse_context_json: '{"note":"   "}' }, { note: "abc" }],
  ])("%j", (columns, fields) => {
    const { id } = openReceiptWith({});
    writeColumns(id, columns);
    expect(queries.getReceipt(id)).toMatchObject(fields);
  });
});

describe("receipt page", () => {
  test("search finds names and numbers, but nothing inside pictures or parked receipts", async () => {
    const tea = payCash(openReceiptWith({ name: "Kräutertee" }));
    const coffee = payCash(openReceiptWith({ name: "Kaffee" }));
    parkReceipt({ ...openReceiptWith({ name: "Kräutertee" }) });
    const picture = [{ id: "1", name: "Kaffee", qty: 1, price: 1, imageUri: "data:image/png;base64,AAtEeAA" }];
    // The picture's Base64 contains "tEe", which LIKE would match with "TEE" because it ignores
    // the case of A to Z. This receipt must still stay out of the first search.
    writeColumns(coffee.id, { lines_json: JSON.stringify(picture) });
    expect(await search("TEE")).toEqual([tea.id]);
    // Every term must match, but each may do so in a different place: "kaffee" in the lines, "R-0"
    // in the id.
    expect(await search("kaffee", "R-0")).toEqual([coffee.id]);
    // The wildcard is stripped, which leaves an empty word and the pattern `%%`. That matches all
    // browsed receipts; the parked one stays out by its status.
    expect(await search("%")).toEqual([tea.id, coffee.id]);
  });

  // Umlauts are folded to small letters on both sides, whereas É is only found as written. The
  // quotation mark and the backslash must be searched in their JSON-escaped form, since that is
  // how the lines are stored.
  test.each(["äpfel", "ÄPFEL", "CAFÉ", '1/2"', "c:\\"])("search finds %j", async (term) => {
    const { id } = payCash(openReceiptWith({ name: 'Äpfel CAFÉ 1/2" C:\\' }));
    payCash(openReceiptWith({ name: "Apfel 1/2 C:" }));
    expect(await search(term)).toEqual([id]);
  });

  test("one row with unreadable lines doesn't fail the page", async () => {
    const broken = payCash(openReceiptWith({}, {}));
    const sound = payCash(openReceiptWith({}, {}));
    // Cut off inside the picture, so the text contains `"data:` and is invalid JSON at once: the
    // search has to skip its JSON step for this row.
    writeColumns(broken.id, { lines_json: '[{"imageUri":"data:' });
    const { items } = await queries.queryReceiptsPage();
    expect(items.map(({ id, lineCount }) => [id, lineCount])).toEqual([
      [sound.id, 2],
      [broken.id, 0],
    ]);
    expect(await search(broken.id)).toEqual([broken.id]);
    expect(queries.listUnsyncedPaidReceipts().map(({ id }) => id)).toEqual([sound.id]);
  });

  test("pages tell whether more follow", async () => {
    for (let count = 0; count < 41; count++) openReceiptWith();
    // A limit of 0 falls back to 40. The query fetches 41 rows, and the extra one only sets
    // `hasMore`.
    const page = await queries.queryReceiptsPage({ limit: 0 });
    expect([page.items.length, page.hasMore]).toEqual([40, true]);
    // Sold between the two pages, this receipt sorts above the first one. With an offset it would
    // push an entry already shown onto the second page.
    const arrived = payCash(openReceiptWith({}));
    const rest = await queries.queryReceiptsPage({ after: page.items.at(-1) });
    expect([rest.items.length, rest.hasMore]).toEqual([1, false]);
    expect([...page.items, ...rest.items].map(({ id }) => id)).not.toContain(arrived.id);
    expect(new Set([...page.items, ...rest.items].map(({ id }) => id)).size).toBe(41);
    // Negative limits are raised to 1 instead of falling back to the standard.
    expect((await queries.queryReceiptsPage({ limit: -5 })).items).toHaveLength(1);
  });
});

test("what runs with every sale never reads through all receipts", () => {
  const execute = vi.spyOn(getDatabase(), "execute");
  queries.loadOpenReceipt();
  queries.loadLastPaidReceipt();
  queries.countParkedReceipts();
  queries.listUnsyncedPaidReceipts();
  queries.listOpenOrParkedMissingTseStart();
  queries.listPaidMissingTseFinish();
  // Other statements that the calls may send are left out, so that exactly one per call remains.
  const statements = execute.mock.calls.filter(([sql]) => sql.includes("FROM receipts"));
  execute.mockRestore();
  expect(statements).toHaveLength(6);
  for (const [sql, params] of statements) {
    const plan = getDatabase().execute(`EXPLAIN QUERY PLAN ${sql}`, params).rows._array;
    expect(String(plan[0]?.detail)).toMatch(/receipts USING .*INDEX/);
  }
});

test("neither a page of the history, an order's receipt nor the look for pending payments costs a walk through all receipts", async () => {
  const { id } = payCash(openReceiptWith({}));
  const execute = vi.spyOn(getDatabase(), "execute");
  const executeAsync = vi.spyOn(getDatabase(), "executeAsync");
  // No receipt has the external number "A-1", so the second lookup, by order number, runs as well
  // and finds the receipt by its id.
  queries.findReceiptForOrder({ externalOrderNumber: "A-1", orderNumber: id });
  queries.listPendingReceiptIds();
  const [after] = (await queries.queryReceiptsPage()).items;
  for (const query of [{}, { reconciliationId: 1 }, { terms: ["tee"] }]) {
    await queries.queryReceiptsPage({ ...query, after });
  }
  const statements = [...execute.mock.calls, ...executeAsync.mock.calls];
  vi.restoreAllMocks();
  // Two for the order, one for the pending ids, one for the first page and three for the pages
  // after it.
  expect(statements).toHaveLength(7);
  for (const [sql, params] of statements) {
    const plan = getDatabase().execute(`EXPLAIN QUERY PLAN ${sql}`, params).rows._array;
    const steps = plan.map(({ detail }) => String(detail));
    // The word boundary lets a scan of `line`, the elements of one receipt's JSON, pass.
    expect(steps).not.toContainEqual(expect.stringMatching(/SCAN (l|receipts)\b/));
    // What was found is sorted, never what it is taken from.
    expect(steps.filter((step) => step.includes("B-TREE")).length).toBeLessThanOrEqual(1);
  }
});

test("the upload list is limited by receipts with articles alone", () => {
  for (let count = 0; count < 3; count++) payCash(openReceiptWith({ price: 0 }));
  const sold = [1, 2, 3].map(() => payCash(openReceiptWith({})).id);
  // The three older receipts have no article. Were they dropped only after the limit was applied,
  // they would use up both places.
  expect(queries.listUnsyncedPaidReceipts({ limit: 2 }).map(({ id }) => id)).toEqual(sold.slice(0, 2));
  queries.markReceiptSynced(sold[0]!);
  expect(queries.listUnsyncedPaidReceipts().map(({ id }) => id)).toEqual(sold.slice(1));
});

test("an order finds its receipt in any case, a cancelled one last", () => {
  // The cancelled receipt is created last, so sorting by age alone would pick it.
  const [kept, cancelled] = [openReceiptWith({}), openReceiptWith({})];
  for (const { id } of [kept, cancelled]) updateOpenReceiptContent({ id, externalOrderNumber: "A-1" });
  cancelReceipt({ id: cancelled.id });
  expect(queries.findReceiptForOrder({ externalOrderNumber: " a-1 " })?.id).toBe(kept.id);
  expect(queries.findReceiptForOrder({ externalOrderNumber: "x", orderNumber: "A-1" })?.id).toBe(kept.id);
  expect(queries.findReceiptForOrder({})).toBeNull();
});

test("TSE data moves a receipt through the backfill lists", () => {
  const open = openReceiptWith({});
  expect(queries.listOpenOrParkedMissingTseStart()).toEqual([open.id]);
  // An answer without a transaction number is refused before anything is stored, so the receipt
  // can still get its start on the next line.
  expect(() => queries.saveReceiptTseStart(open.id, {})).toThrow("transactionNumber");
  queries.saveReceiptTseStart(open.id, { transaction_number: 12 });
  expect(queries.getReceiptTseContext(` ${open.id} `)?.transactionNumber).toBe("12");
  expect(queries.listOpenOrParkedMissingTseStart()).toEqual([]);
  payCash(open);
  expect(queries.listPaidMissingTseFinish()).toEqual([open.id]);
  expect(queries.setReceiptTseError(open.id, " x ")?.tseError).toBe(" x ");
  // A recorded error takes the receipt off the list just as a finish does.
  expect(queries.listPaidMissingTseFinish()).toEqual([]);
  expect(queries.setReceiptTseError(open.id, "   ")?.tseError).toBeNull();
  // A null finish is stored as `{}`, which counts as present, so the receipt isn't listed again.
  queries.saveReceiptTseFinish(open.id, null, { note: "n" });
  expect(queries.getReceipt(open.id)).toMatchObject({ tseError: null, note: "n" });
  expect(queries.listPaidMissingTseFinish()).toEqual([]);
});
