/*
 * Checks in which form the server's rows reach the tables: which of several field names counts,
 * and what replaces missing or unusable values. Further tests treat a page of products as one unit
 * and follow pictures, whose life depends on the product or category that owns them. Each test
 * starts with recreated tables, and rows are read back with plain SQL, so that no reading function
 * can cover up the stored form.
 */
import { beforeEach, expect, test } from "vitest";
import { getDatabase } from "../../storage/database";
import { parseOptionsList } from "./catalog-lists";
import {
  clearCatalogTables,
  countCatalogCategories,
  countCatalogPictures,
  countCatalogProducts,
  deleteCategory,
  deleteProduct,
  upsertCategory,
  upsertProduct,
  upsertProducts,
} from "./catalog-store";
import { upsertPicture } from "./pictures";

beforeEach(clearCatalogTables);

/**
 * Takes the first row without any order, so it suits only tests that leave a single product in the
 * table.
 */
const storedProduct = () => getDatabase().execute("SELECT * FROM products").rows.item(0)!;
const options = (...entries: object[]) => ({ optionslist: entries });

// A blank doesn't mean the same in each field: `tax_rate` goes before `tax` even when blank and
// gives 0, while a blank `parent` or `imghash` gives way to the other name. Flags accept `true`
// and 1 but not the text `true`. An `optionsCount` of 0 is kept; one that is no number is replaced
// by the length of the list.
test.each<[sent: object, stored: object]>([
  [{ tax: 7 }, { tax_rate: 7 }],
  [{ tax_rate: "", tax: 7 }, { tax_rate: 0 }],
  [
    { price: "12.50", stock: "x", barcode: 4001, sku: " A 1 " },
    { price: 12.5, stock: 0, barcode: "4001", sku: "A 1" },
  ],
  [
    { categoryIds: [{ categoryId: 12 }, { id: 15 }, 16, null] },
    { category_id: "12", categories: '[{"categoryId":"12"},{"categoryId":"15"}]' },
  ],
  [{ categories_id: 3 }, { category_id: "3", categories: '[{"categoryId":"3"}]' }],
  [{}, { category_id: "", categories: "[]", parent: "0", imghash: "", last_changed: "0", optionslist_id: null }],
  [{ parent: "", parentArticleId: 77 }, { parent: "77" }],
  [{ parent: 0 }, { parent: "0" }],
  [
    { is_parent: "true", use_stock: 1, deposit: true },
    { is_parent: "0", use_stock: "1", deposit: "1" },
  ],
  [
    { isParent: true, imghash: "", imgsrc: "h" },
    { is_parent: "1", imghash: "h" },
  ],
  [{ ...options({}, {}, {}), optionsCount: 0 }, { options_count: 0 }],
  [{ ...options({}, {}, {}), optionsCount: "many" }, { options_count: 3 }],
  [
    { optionslist: '{"a":1}', articlelist: "[" },
    { optionslist: "[]", articlelist: "[]", articlelist_count: 0 },
  ],
  [
    { articlelist: ' [{"article_id":" 9 ","count":"2","sort":2},7,{"id":4,"count":-2,"sort":1}] ' },
    {
      articlelist:
        '[{"id":4,"articleId":"","sku":"","name":"","count":1,"sort":1},{"id":null,"articleId":"9","sku":"","name":"","count":2,"sort":2}]',
    },
  ],
])("product %j is stored as %j", (sent, stored) => {
  // In the last case the entry 7 is dropped as it is no object, the count of -2 becomes 1, and
  // sorting puts id 4 before article 9.
  upsertProduct({ _id: 5, name: "Tee", ...sent });
  expect(storedProduct()).toMatchObject({ id: "5", ...stored });
});

test("options keep their tax rate between the server's form and the stored one", () => {
  upsertProduct({ _id: 5, ...options({ taxRate: 19, price: "0.5", mandated: "1" }, { mandated: "yes", sort: -1 }) });
  expect(storedProduct().optionslist).toContain('"tax_rate":19');
  // The second option comes first because of its sort of -1. Its `yes` is not taken as mandated,
  // whereas the text `1` is.
  expect(parseOptionsList(storedProduct().optionslist)).toMatchObject([
    { mandated: false, taxRate: 0 },
    { mandated: true, taxRate: 19, price: 0.5 },
  ]);
});

test("a page of products is stored whole or not at all, the later record of one id wins, and none without id", async () => {
  upsertProducts([{ _id: 1, name: "old" }, { name: "no id" }, { _id: 1, name: "new" }]);
  expect(await countCatalogProducts()).toBe(1);
  expect(storedProduct().name).toBe("new");
  // Lets the second insert of a batch fail. Product 2 has gone in by then, so an unchanged count
  // shows that it was taken back.
  getDatabase().execute(
    "CREATE TEMP TRIGGER refuse BEFORE INSERT ON products WHEN new.name = 'bad' BEGIN SELECT raise(ABORT, 'refused'); END",
  );
  expect(() => upsertProducts([{ _id: 2 }, { _id: 3, name: "bad" }])).toThrow("refused");
  expect(await countCatalogProducts()).toBe(1);
});

const countAll = () => Promise.all([countCatalogCategories(), countCatalogProducts(), countCatalogPictures()]);

test("pictures go with their owner, and when the owner has none any more", async () => {
  const store = () => {
    upsertCategory({ _id: 1, name: "Drinks", imghash: "c" });
    upsertProducts([
      { _id: 1, imghash: "a" },
      { _id: 2, imghash: "b", categories_id: 1 },
    ]);
    upsertPicture({ categoryId: 1, imghash: "c", dataBase64: "AAAA" });
    upsertPicture({ productId: 1, imghash: "a", dataBase64: "AAAA" });
    upsertPicture({ productId: 2, imghash: "b", dataBase64: "AAAA" });
  };
  store();
  // Another hash leaves the old picture in place, so there are still 3; only the row without any
  // hash, two lines on, removes it.
  upsertProduct({ _id: 1, imghash: "changed" });
  expect(await countCatalogPictures()).toBe(3);
  upsertProduct({ _id: 1 });
  expect(await countCatalogPictures()).toBe(2);
  // The store sends no statement for pictures here, so they go only as long as the database
  // removes them along with their owner.
  deleteProduct(2);
  deleteCategory("1");
  expect(await countAll()).toEqual([0, 1, 0]);
  store();
  clearCatalogTables();
  expect(await countAll()).toEqual([0, 0, 0]);
});
