/*
 * Follows pictures from their stored data to the address that a tile shows. The tests cover whose
 * picture a product may borrow, how few reads a full layer needs, and when a kept picture has to
 * be read again. The last one goes through a change of picture, in which the old one stays visible
 * until it is cleaned up.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { getDatabase } from "../../storage/database";
import { getCatalogItemsAt, getProductVariantItems } from "./catalog-browse";
import {
  clearCatalogTables,
  countCatalogPictures,
  upsertCategory,
  upsertProduct,
  upsertProducts,
} from "./catalog-store";
import {
  deleteObsoletePictures,
  getProductImageUri,
  listEntitiesNeedingPictures,
  pictureDataToUri,
  upsertPicture,
} from "./pictures";

beforeEach(clearCatalogTables);

const uri = (data: string) => `data:image/jpeg;base64,${data}`;
const storePicture = (productId: number, imghash: string, dataBase64: string) =>
  upsertPicture({ productId, imghash, dataBase64 });

test.each([
  ["AAEC", "image/png; charset=x", "data:image/png;base64,AAEC"],
  ["AAEC", "", uri("AAEC")],
  [new Uint8Array([0, 1, 2]), null, uri("AAEC")],
  ["data:image/gif;base64,AA", "image/png", "data:image/gif;base64,AA"],
  ["", "image/png", null],
  [new Uint8Array(), null, null],
  [7, null, null],
])("data %j of type %j gives %j", (data, mime, expected) => {
  // Only the part of the type before the semicolon is used, and an empty type becomes JPEG. Data
  // that is already an address keeps its own type, whatever is passed along. Empty data and values
  // that are neither text nor bytes give null.
  expect(pictureDataToUri(data, mime)).toBe(expected);
});

test("a product shows its own picture, else the same one of another owner, else its parent's", () => {
  // Product 3 has the hash of a picture that only product 6 owns, 4 has nothing but its parent,
  // and 5 has neither picture nor parent.
  upsertProducts([
    { _id: 1, imghash: "parent" },
    { _id: 2, imghash: "own", parent: 1 },
    { _id: 3, imghash: "same", parent: 1 },
    { _id: 4, parent: 1 },
    { _id: 5, imghash: "none yet" },
    { _id: 6, imghash: "same" },
  ]);
  storePicture(1, "parent", "PARENT");
  storePicture(2, "own", "OWN");
  storePicture(6, "same", "SAME");
  // The hash passed in helps where the catalog can't: product 5 borrows the picture `own` through
  // it, and `gone` or an empty id finds one by hash alone.
  const cases: [string | null, string, string | null][] = [
    ["2", "", uri("OWN")],
    ["3", "", uri("SAME")],
    [" 4 ", "", uri("PARENT")],
    ["5", "", null],
    ["5", "own", uri("OWN")],
    ["gone", "same", uri("SAME")],
    ["", "same", uri("SAME")],
    [null, "", null],
  ];
  for (const [id, hash, expected] of cases)
    expect([id, hash, getProductImageUri(id, hash)]).toEqual([id, hash, expected]);
  expect(getProductVariantItems(1).map(({ id, imageUri }) => [id, imageUri])).toEqual([
    ["2", uri("OWN")],
    ["3", uri("SAME")],
    ["4", uri("PARENT")],
  ]);
});

test("a layer reads its pictures when they are shown, in groups, and never twice", () => {
  upsertCategory({ _id: 9, imghash: "c" });
  upsertPicture({ categoryId: 9, imghash: "c", dataBase64: "CATEGORY" });
  // With the category that makes 61 entries, more than one group of 48. Product 60 gets no picture
  // below.
  upsertProducts(Array.from({ length: 60 }, (_, id) => ({ _id: id + 1, categories_id: 1, imghash: `h${id + 1}` })));
  for (let id = 1; id <= 59; id++) storePicture(id, `h${id}`, `DATA${id}`);
  const execute = vi.spyOn(getDatabase(), "execute");
  const show = () =>
    getCatalogItemsAt(null).map(({ id, imageUri, pictureHash }) => [id, imageUri, pictureHash] as const);

  // Counts statements that fetch the data itself, so listing the layer doesn't add to it.
  const readData = () => execute.mock.calls.filter(([sql]) => /\bdata\b.*FROM pictures/.test(sql)).length;
  // Lists the layer without touching `imageUri`, which must not read any picture yet.
  getCatalogItemsAt(null);
  expect(readData()).toBe(0);
  const first = show();
  expect(first[0]).toEqual(["9", uri("CATEGORY"), "c"]);
  expect(new Set(first)).toContainEqual(["7", uri("DATA7"), "h7"]);
  expect(new Set(first)).toContainEqual(["60", null, ""]);
  // One read for the first 48 entries and one for the remaining 13.
  expect(readData()).toBe(2);
  // The product changes but its picture doesn't, so the addresses already read have to survive the
  // announcement.
  upsertProduct({ _id: 1, categories_id: 1, imghash: "h1", name: "renamed" });
  show();
  expect(readData()).toBe(2);
  execute.mockRestore();

  // The hash is the same as before, so comparing hashes can't reveal the new data; storing the
  // picture must drop the kept one.
  storePicture(7, "h7", "AGAIN");
  expect(show().find(([id]) => id === "7")).toEqual(["7", uri("AGAIN"), "h7"]);
});

test("a changed picture is asked for until it is there, and the old one removed", async () => {
  upsertCategory({ _id: 1, imghash: "c" });
  upsertCategory({ _id: 2 });
  upsertProducts([{ _id: 1, imghash: "old" }, { _id: 2 }]);
  storePicture(1, "old", "OLD");
  // Category 2 names no hash, so this picture is one that nobody wants.
  upsertPicture({ categoryId: 2, imghash: "unwanted", dataBase64: "AAAA" });
  upsertProduct({ _id: 1, imghash: "new" });
  // A product's own picture comes first even if its hash is outdated.
  expect(getProductImageUri(1, "new")).toBe(uri("OLD"));
  expect(await listEntitiesNeedingPictures()).toEqual([
    { id: "1", imghash: "c", kind: "category" },
    { id: "1", imghash: "new", kind: "product" },
  ]);
  // Removes the outdated picture of product 1 and the unwanted one of category 2.
  expect(await deleteObsoletePictures()).toBe(2);
  expect(getProductImageUri(1, "new")).toBe(null);
  storePicture(1, "new", "NEW");
  expect(await listEntitiesNeedingPictures()).toEqual([{ id: "1", imghash: "c", kind: "category" }]);
  expect(getProductImageUri(1, "")).toBe(uri("NEW"));
  expect(await deleteObsoletePictures()).toBe(0);
  // No product 99 exists, so its picture isn't kept and the count stays at the one of product 1.
  storePicture(99, "h", "AAAA");
  expect(await countCatalogPictures()).toBe(1);
});
