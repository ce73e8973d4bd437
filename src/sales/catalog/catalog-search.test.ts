/*
 * Runs the free text search, the code lookup and the browse lists against a small catalog that is
 * stored anew before each test. Most changes go through the store functions, which announce them,
 * so the tests can tell whether the rows kept in memory for searching follow. Statements sent
 * straight to the database announce nothing, which is why a test that empties the table that way
 * has to announce a replaced database itself. Spies on `execute` show when the database is left
 * alone and how many rows a lookup brings back.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { getDatabase } from "../../storage/database";
import { announceDatabaseReplaced } from "../../storage/database-replaced";
import {
  getCatalogItemsAt,
  getCatalogProductById,
  getProductById,
  getProductSkuById,
  getProductVariantItems,
  listAllCategoryIds,
  listCustomerDisplayShowcaseProducts,
  listSellableProducts,
  listShowroomShelfProducts,
} from "./catalog-browse";
import {
  catalogSearchTerms,
  findCatalogProductsByBarcode,
  prepareCatalogSearch,
  searchCatalogProducts,
} from "./catalog-search";
import { clearCatalogTables, deleteProduct, upsertCategory, upsertProduct, upsertProducts } from "./catalog-store";
import { upsertPicture } from "./pictures";

beforeEach(() => {
  // The search logs on nearly every path, so the console is silenced. The `afterEach` below undoes
  // this together with the spies that single tests put on `execute`.
  for (const level of ["log", "warn", "error"] as const) vi.spyOn(console, level).mockImplementation(() => {});
  clearCatalogTables();
  upsertCategory({ _id: 2, name: "Cakes", sort: 2 });
  upsertCategory({ _id: 3, name: "Drinks", sort: 1 });
  upsertCategory({ _id: 4, name: "Hot", pid: 3 });
  // `4002` is the barcode of product 11 and also the SKU of product 13, so that the precedence of
  // the two can be tested. Products 11 and 12 are variants of 10, whose own price of 0 must not
  // enter its price range.
  upsertProducts([
    { _id: 10, name: "Cola", sku: "C-1", barcode: " 4001 ", categories_id: 3, is_parent: 1, price: 0 },
    { _id: 11, name: "Cola", variants: "0,5 l", parent: 10, categories_id: 3, price: 4.5, barcode: "4002" },
    { _id: 12, name: "Cola", variants: "1 l", parent: 10, categories_id: 3, price: 6, stock: 2.5, use_stock: 1 },
    { _id: 13, name: "Äpfel", sku: "4002", categories_id: 1, tax: 7, stock: -3, use_stock: 1 },
    { _id: 14, name: "Brot", sku: " ", categories_id: 1, optionslist: [{ name: "cut" }, {}], optionsCount: 0 },
  ]);
});
afterEach(() => vi.restoreAllMocks());

const ids = (items: { id: unknown }[]) => items.map(({ id }) => id);

test.each([
  ["  co", []],
  ["a b", []],
  ["cola 0,5", ["11"]],
  ["L COL", ["10", "11", "12"]],
  ["1cola", []],
  ["ÄPFEL", ["13"]],
  ["400", ["10", "11", "13"]],
])("search %j finds %j", (query, expected) => {
  // `a b` is long enough with 3 characters, but no product holds both terms. `L COL` shows that
  // terms match in any order and inside words: `Cola` alone satisfies both. `1cola` must find
  // nothing although product 10 has the SKU `C-1` and the name `Cola`, so the texts of two fields
  // may not run together.
  expect(ids(searchCatalogProducts(query))).toEqual(expected);
});

test("three characters count for the whole query, not for each term", () => {
  // Trimmed, this is `A  b` with 4 characters, so two terms of one character each are allowed; `ab
  // ` shrinks to 2 and gives none.
  expect(catalogSearchTerms(" A  b ")).toEqual(["a", "b"]);
  expect(catalogSearchTerms("ab ")).toEqual([]);
});

test.each([
  ["4002", ["11"]],
  [" 4001", ["10"]],
  ["C-1", ["10"]],
  ["0,5", ["11"]],
  ["l", []],
  ["  ", []],
])("code %j finds %j: by barcode, else by SKU, else by search", (code, expected) => {
  // `4002` stops at the barcode of product 11 and never gets to the SKU of 13. `0,5` is neither
  // barcode nor SKU and is found by the search, for which `l` is too short.
  expect(ids(findCatalogProductsByBarcode(code))).toEqual(expected);
});

test("any white space around a stored code is passed over, as it is around a scanned one", () => {
  const codePoints = Array.from({ length: 0x10000 }, (_, code) => String.fromCharCode(code));
  // JavaScript's own `trim` decides what counts as blank, so the trimming done in SQL is held to
  // the same set of characters.
  const blanks = codePoints.filter((character) => character.trim() === "").join("");
  // Guards the test itself: with an empty or very short list the lookups below would prove little.
  expect(blanks.length).toBeGreaterThan(20);
  upsertProducts([
    { _id: 20, name: "Saft", barcode: `${blanks}777${blanks}` },
    { _id: 21, name: "Wein", sku: "x", barcode: "\u200b778" },
  ]);
  expect(ids(findCatalogProductsByBarcode(`${blanks}777`))).toEqual(["20"]);
  // Written directly, because `upsertProduct` trims a SKU before it is stored and the blanks would
  // never get into the table.
  getDatabase().execute("UPDATE products SET sku = ? WHERE id = '21'", [`${blanks}x-1${blanks}`]);
  expect(ids(findCatalogProductsByBarcode("x-1"))).toEqual(["21"]);
});

test("a code is found before the catalog is read, with the prices of its variants, and without reading all of it", () => {
  const execute = vi.spyOn(getDatabase(), "execute");
  // The lookup runs once with nothing read ahead and once after a single step of reading ahead.
  for (const prepare of [() => {}, prepareCatalogSearch]) {
    upsertProducts(Array.from({ length: 600 }, (_, id) => ({ _id: 1000 + id, name: `Wein ${id}` })));
    announceDatabaseReplaced();
    prepare();
    // Forgets the statements of the preparation, so that only those of the lookup are measured.
    execute.mockClear();
    const found = findCatalogProductsByBarcode("4001");
    expect(found).toMatchObject([{ id: "10", variantCount: 2, variantMinPrice: 4.5, variantMaxPrice: 6 }]);
    const readRows = execute.mock.results.map(({ value }) => value.rows.length);
    // The table holds over 600 products, so fewer than 5 rows per statement means that the
    // database does the filtering.
    expect(Math.max(...readRows)).toBeLessThan(5);
  }
});

test("the search follows the catalog: changed, new and deleted products, and another database", () => {
  expect(searchCatalogProducts("cola")[0]).toMatchObject({ variantCount: 2, variantMinPrice: 4.5, variantMaxPrice: 6 });
  const execute = vi.spyOn(getDatabase(), "execute");
  // The search before this one has loaded the rows; the same query again must be answered from
  // memory.
  searchCatalogProducts("cola");
  expect(execute).not.toHaveBeenCalled();
  // Product 12 no longer matches `cola` but is still a variant of 10. With 11 deleted it is the
  // only one left, so the range of 10 becomes 9 to 9: statistics count variants that the search
  // itself doesn't find.
  upsertProducts([
    { _id: 12, name: "Mate", parent: 10, price: 9 },
    { _id: 20, name: "Afri Cola" },
  ]);
  deleteProduct(11);
  const found = searchCatalogProducts("cola");
  expect(ids(found)).toEqual(["20", "10"]);
  expect(found[1]).toMatchObject({ variantCount: 1, variantMinPrice: 9, variantMaxPrice: 9 });
  getDatabase().execute("DELETE FROM products");
  // The plain DELETE above tells nobody. This announcement is what makes the search drop the rows
  // it holds.
  announceDatabaseReplaced();
  expect(searchCatalogProducts("cola")).toEqual([]);
});

test("read ahead in parts, the search needs no more reading, and misses no change made meanwhile", () => {
  upsertProducts(Array.from({ length: 1500 }, (_, id) => ({ _id: 1000 + id, name: `Wein ${id}` })));
  announceDatabaseReplaced();
  // `true` means that there is more to read, so the two changes below fall in the middle of the
  // reading.
  expect(prepareCatalogSearch()).toBe(true);
  upsertProduct({ _id: 1000, name: "Sekt" });
  deleteProduct(2499);
  while (prepareCatalogSearch());
  const execute = vi.spyOn(getDatabase(), "execute");
  // Of 1500 products named `Wein`, one was renamed and one deleted, which leaves 1498.
  expect([searchCatalogProducts("wein").length, searchCatalogProducts("sekt").length]).toEqual([1498, 1]);
  // Touches `imageUri` before the statements are checked: a product without a picture has to
  // answer null without a query.
  expect(searchCatalogProducts("wein")[0]!.imageUri).toBeNull();
  expect(execute).not.toHaveBeenCalled();
});

test("a layer holds its categories, then its products, and no variants", () => {
  const top = getCatalogItemsAt(null);
  // Products of category 1 appear in the top layer although no such category is stored.
  expect(ids(top)).toEqual(["3", "2", "14", "13"]);
  expect([getCatalogItemsAt(""), getCatalogItemsAt("0")]).toEqual([top, top]);
  // The server sent a count of 0 with two options; the item reports the two that are in the list.
  expect(top[2]).toMatchObject({ type: "product", optionsCount: 2, variantCount: 0, variantMinPrice: null });
  // Variants 11 and 12 are in category 3 as well, but show up only in the numbers of their parent.
  expect(getCatalogItemsAt(3)).toMatchObject([
    { id: "4", type: "category", parentId: "3", price: null, imageUri: null },
    { id: "10", variantCount: 2, variantMinPrice: 4.5, variantMaxPrice: 6, variantLabel: "", imageUri: null },
  ]);
  expect(listAllCategoryIds()).toEqual(["4", "3", "2"]);
});

test("single products and variants carry no price range; a product without SKU answers none", async () => {
  // Product 10 does have two variants. Looked up singly it reports 0, so a caller can't take this
  // count as proof that there are none.
  expect(getCatalogProductById(" 10 ")).toMatchObject({ variantCount: 0, variantMinPrice: null });
  expect(getProductVariantItems(10)).toMatchObject([
    { id: "11", variantLabel: "0,5 l", variantCount: 0 },
    { id: "12", variantLabel: "1 l", useStock: true, stock: 2.5 },
  ]);
  // The SKU of product 14 was sent as a single blank, which counts as having none.
  expect([getCatalogProductById(""), getCatalogProductById("99"), getProductSkuById(14)]).toEqual([null, null, null]);
  expect(getProductSkuById("13")).toBe("4002");
  expect(await getProductById(10)).toEqual({ id: "10", sku: "C-1", barcode: "4001", useStock: false, stock: 0 });
  expect(await getProductById("99")).toBeNull();
});

test("the lists for display, shelf and tools leave out variant parents", () => {
  // This replaces the whole row, so product 13 also loses its stock of -3. It has to come before
  // the picture, since storing a product without a hash deletes its pictures.
  upsertProduct({ _id: 13, name: "Äpfel", imghash: "a" });
  upsertPicture({ productId: 13, imghash: "a", dataBase64: "AAAA" });
  expect(listCustomerDisplayShowcaseProducts().map(({ id, hasImage }) => [id, hasImage])).toEqual([
    ["13", true],
    ["14", false],
    ["11", false],
    ["12", false],
  ]);
  expect(ids(listSellableProducts())).toEqual(["14", "11", "12", "13"]);
  const shelf = listShowroomShelfProducts();
  // Same order as the list above: the 2.5 in stock of product 12 become 3, and products that keep
  // no stock get 1.
  expect(shelf.map(({ stock }) => stock)).toEqual([1, 1, 3, 1]);
  expect(shelf.map((product) => "image" in product)).toEqual([false, false, false, true]);
});
