/*
 * Runs the catalog controller against the real catalog store, filled with the same few goods
 * before each test. The host's callbacks write into one list, so a test can check what reached the
 * sale and in which order. Covered are walking the tiles, searching, scanning, rebuilding after
 * changes and switching shops; the last test checks the tile sizes alone.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { clearCatalogTables, deleteProduct, upsertCategories, upsertProducts } from "../../sales/catalog/catalog-store";
import { upsertPicture } from "../../sales/catalog/pictures";
import { setBoundSyncShop, setSyncCompanyUuid } from "../../storage/settings/sync";
import { CatalogController, type CatalogHost } from "./catalog-controller";
import { catalogTileSize, effectiveCatalogColumns } from "./catalog-geometry";

let calls: string[];
let host: CatalogHost;
let catalog: CatalogController;

beforeEach(() => {
  vi.spyOn(console, "log").mockImplementation(() => {});
  // Just these two are faked. The clock behind performance.now stays real, so rebuilds in quick
  // succession count as a catalog that is still changing.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  clearCatalogTables();
  // Drinks comes before Bread because of its lower sort value, and Hot lies inside Drinks.
  upsertCategories([
    { _id: 10, name: "Bread", sort: 2 },
    { _id: 11, name: "Drinks", sort: 1 },
    { _id: 12, name: "Hot", pid: 11 },
  ]);
  // Tea is a parent with one variant. The two Twins share name and barcode, so no search or scan
  // can settle on one; they appear at the top level.
  upsertProducts([
    { _id: 1, name: "Rye", sku: "R-1", barcode: "4001", categories_id: 10, price: 4 },
    { _id: 2, name: "Rye seeds", barcode: "20000002", categories_id: 10, price: 5 },
    { _id: 3, name: "Tea", barcode: "4003", categories_id: 12, is_parent: 1 },
    { _id: 4, name: "Tea small", barcode: "4004", categories_id: 12, parent: 3, price: 2 },
    { _id: 5, name: "Twin", barcode: "4005", categories_id: 1, price: 1 },
    { _id: 6, name: "Twin", barcode: "4005", categories_id: 1, price: 1 },
  ]);
  calls = [];
  host = {
    searchOpen: false,
    onSearchClose: () => calls.push("close"),
    onAddLineTilePress: () => calls.push("add line"),
    onCreateFromSearch: (text) => calls.push(`free line ${text}`),
    onItemPress: ({ name }) => calls.push(`sell ${name}`),
  };
  // Created after the goods are stored, because the controller reads the top level as soon as it
  // is constructed.
  catalog = new CatalogController(host);
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const names = () => catalog.getState().layer.map(({ name }) => name);
/**
 * Search results come first, so a name found in both places means the result and not the tile.
 */
const press = (name: string) => {
  const { layer, searchResults } = catalog.getState();
  catalog.pressTile([...searchResults, ...layer].find((item) => item.name === name)!);
};

test("tiles lead down and up again, and a parent to its variants", () => {
  expect(names()).toEqual(["Kolvani", "Drinks", "Bread", "Twin", "Twin"]);
  press("Drinks");
  press("Hot");
  expect(names()).toEqual(["Zurück", "Tea"]);
  press("Tea");
  // Tea has a variant, so the tap opened the picker and sold nothing.
  expect(calls).toEqual([]);
  catalog.chooseVariant(catalog.getState().variantItems[0]!);
  expect(calls).toEqual(["sell Tea small"]);
  expect(catalog.getState().variantParent).toBeNull();
  press("Zurück");
  expect(names()).toEqual(["Zurück", "Hot"]);
});

// The text "ry" yields no search terms, so Enter does nothing and the text stays. "rye" fits two
// products and becomes a free line. "tea 20000002" finds nothing by itself, but its trailing
// digits are a barcode. The free line receives the text with its spaces.
test.each([
  ["ry", []],
  ["rye", ["close", "free line rye"]],
  ["seeds", ["close", "sell Rye seeds"]],
  ["tea 20000002", ["close", "sell Rye seeds"]],
  [" none ", ["close", "free line  none "]],
])("Enter after %j", (query, expected) => {
  host.searchOpen = true;
  catalog.changeSearch(query);
  catalog.confirmSearchEnter();
  expect(calls).toEqual(expected);
  expect(catalog.getState().searchQuery).toBe(expected.length > 0 ? "" : query);
});

// Code 4005 belongs to both Twins and becomes a free line, blanks are ignored, and 4003 is a
// parent, which opens the picker without calling the host.
test.each([
  [" 4001 ", ["sell Rye"]],
  ["R-1", ["sell Rye"]],
  ["4004", ["sell Tea small"]],
  ["4005", ["free line 4005"]],
  ["999", ["free line 999"]],
  ["  ", []],
  ["4003", []],
])("the scanned code %j leaves the search alone", (code, expected) => {
  host.searchOpen = true;
  catalog.changeSearch("rye");
  catalog.submitBarcode(code);
  expect(calls).toEqual(expected);
  expect(catalog.getState().variantParent?.name).toBe(code === "4003" ? "Tea" : undefined);
  expect(catalog.getState().searchQuery).toBe("rye");
});

// With "rye" the tap sells and the search stays open; with "ry" there are no terms, so entering
// Bread closes it.
test("a tap on a category closes a search without terms; a tap on a product never does", () => {
  host.searchOpen = true;
  catalog.changeSearch("rye");
  press("Rye");
  catalog.changeSearch("ry");
  press("Bread");
  expect(calls).toEqual(["sell Rye", "close"]);
});

test("after a change, only the layers that differ are new lists", () => {
  const visit = (...path: string[]) => {
    catalog.navigateTo(path.map((id) => ({ id, name: id })));
    return catalog.getState().layer;
  };
  // These visits store three layers, whose identity is compared after the rebuilds.
  const [root, bread, hot] = [visit(), visit("10"), visit("11", "12")];
  catalog.rebuild();
  upsertProducts([{ _id: 1, name: "Rye", categories_id: 10, price: 4.2 }]);
  // A rebuild that starts while the last one is still reading.
  catalog.rebuild();
  // Lets the reading ahead run that the second rebuild put off.
  vi.runAllTimers();
  // Compared by identity: equal content in a new list would draw the tiles again.
  expect([visit(), visit("11", "12")].map((layer, index) => layer === [root, hot][index])).toEqual([true, true]);
  const newBread = visit("10");
  expect(newBread).not.toBe(bread);

  upsertPicture({ imghash: "h", productId: 1, dataBase64: "AAAA" });
  catalog.rebuild();
  // A new picture alone is enough for a new list.
  expect(catalog.getState().layer).not.toBe(newBread);
  deleteProduct(1);
  catalog.rebuild();
  expect(names()).toEqual(["Zurück", "Rye seeds"]);

  // A new delivery of the catalog begins with nothing.
  clearCatalogTables();
  catalog.rebuild();
  // The open category is gone from the store, yet its last known tiles stay on screen. The top
  // level is read afresh and holds just the logo.
  expect(names()).toEqual(["Zurück", "Rye seeds"]);
  expect(visit()).toHaveLength(1);
});

test.each<[string, company: string, mandantId: string, isOther: boolean]>([
  ["the same shop", "c1", "1", false],
  ["another branch", "c1", "2", true],
  ["another company", "c2", "1", true],
])("a catalog that is fetched anew from %s", (_whose, company, mandantId, isOther) => {
  setSyncCompanyUuid("c1");
  setBoundSyncShop("sync.example", "1");
  // A new controller, because the shop is noted at construction and the one from the setup did not
  // know this one yet.
  catalog = new CatalogController(host);
  press("Drinks");
  press("Hot");
  press("Tea");
  // As clearing does: whose goods come next is still open.
  setSyncCompanyUuid("");
  setBoundSyncShop("");
  clearCatalogTables();
  catalog.rebuild();
  // An empty shop key does not count as a change, so path and variant picker survive the clearing.
  expect([names(), catalog.getState().variantParent?.name]).toEqual([["Zurück", "Tea"], "Tea"]);
  setSyncCompanyUuid(company);
  setBoundSyncShop("sync.example", mandantId);
  catalog.rebuild();
  const { path, variantParent, variantItems } = catalog.getState();
  // Another branch or company resets path and picker; the same shop keeps both, even though the
  // store is still empty.
  expect([path.length, variantParent === null, variantItems.length]).toEqual(isOther ? [0, true, 0] : [2, false, 1]);
  expect(names()).toEqual(isOther ? ["Kolvani"] : ["Zurück", "Tea"]);
});

// The column setting is a wish for wide windows: six tiles of 154 fit into 1000, but a width of
// 800 has room for just three of 248, and 700 for two of 326. A width of 0 gives size 0, for which
// no tile is drawn.
test.each([
  [1280, 800, 1000, 6, 154],
  [800, 1280, 800, 6, 248],
  [700, 700, 700, 4, 326],
  [1280, 800, 0, 6, 0],
])("in a window of %d × %d, a width of %d and %d columns give tiles of %d", (width, height, area, columns, size) => {
  expect(catalogTileSize(area, effectiveCatalogColumns(columns, { width, height }))).toBe(size);
});
