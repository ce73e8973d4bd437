/*
 * Builds the rows and pictures of a bakery's assortment in the form a shop server hands out.
 * Shelves are walked recursively, and categories, products and drawings collect in one catalog
 * whose current lengths yield the next ids. Options and parts refer to other goods by name, so
 * they are filled in by a second pass once all ids are known. The large catalog starts from the
 * finished small one and adds renamed copies until the wanted number is reached.
 */
import { createHash } from "node:crypto";
import { categoryPicture, productPicture } from "./drawings/picture";
import type { Svg } from "./drawings/shapes";
import { BREAD, ROLLS } from "./shelves/bread";
import { CAKES, SWEETS } from "./shelves/cakes";
import { COFFEE_TO_GO, COLD_DRINKS, HOT_DRINKS } from "./shelves/drinks";
import { BREAKFAST, EXTRA_ARTICLES, ICE_CREAM, LARDER_SHELF, SNACKS } from "./shelves/kitchen";
import type { Goods, Shelf } from "./shelves/shelf";

/** Below the project's folder; each picture is named by its hash. */
export const PICTURE_FOLDER = "peers/bakery/pictures";

/**
 * The order sets both `sort` and the ids: a shelf put in the middle shifts the ids of those after
 * it.
 */
const SHELVES = [ROLLS, BREAD, SWEETS, CAKES, HOT_DRINKS, COLD_DRINKS, SNACKS, BREAKFAST, ICE_CREAM, LARDER_SHELF];

type ServerRow = Record<string, unknown> & { _id: number; name: string; imghash: string };

export interface ShopCatalog {
  /** As the shop's server hands them to tills. */
  categories: ServerRow[];
  products: ServerRow[];
  /** What the pictures show, by `imghash`. */
  drawings: Map<string, Svg>;
}

const TOP_CATEGORY_ID = 0;
/** Its products stand beside the top categories. */
const TOP_PRODUCT_CATEGORY_ID = 1;
const NO_CATEGORY_ID = "";
/**
 * Above the two fixed category ids, so that counting upwards never meets them.
 */
const FIRST_CATEGORY_ID = 10;
const FIRST_PRODUCT_ID = 1000;

/** The assortment of a bakery with a café. Ids stay the same as long as the shelves do. */
export function createBakeryCatalog(): ShopCatalog {
  const catalog: ShopCatalog = { categories: [], products: [], drawings: new Map() };
  // Holds goods but not their variants. Names must be unique, as a later entry replaces an earlier
  // one.
  const names = new Map<string, Goods & { id: number }>();
  const addPicture = (svg: string): string => {
    // Equal drawings get equal hashes and share one entry. 16 hex digits keep 64 bits of the
    // digest.
    const hash = createHash("sha256").update(svg).digest("hex").slice(0, 16);
    catalog.drawings.set(hash, svg);
    return hash;
  };

  const addGoods = (goods: Goods, categoryId: number | string, color: string) => {
    // A variant without a picture passes undefined and so falls back to the picture of its goods.
    const add = (values: Record<string, unknown>, picture = goods.picture) => {
      const _id = FIRST_PRODUCT_ID + catalog.products.length;
      // `values` is spread last, so a variant's own name and price replace those of its goods.
      catalog.products.push({
        _id,
        name: goods.name,
        sku: `B-${_id}`,
        barcode: goods.hasBarcode ? createEan13(_id) : "",
        price: goods.price,
        tax: goods.taxPct,
        categories_id: categoryId,
        imghash: picture ? addPicture(productPicture(color, picture)) : "",
        ...values,
      });
      return _id;
    };
    // Compared with undefined, so that a stock of 0 still counts as tracked.
    const stock = goods.stock === undefined ? {} : { use_stock: 1, stock: goods.stock };
    // The parent goes in first because its variants carry its id.
    const id = add({ ...stock, is_parent: goods.variants ? 1 : 0 });
    names.set(goods.name, { ...goods, id });
    for (const { name, price, picture } of goods.variants ?? []) {
      // The variant label is what the name adds: "Brezel groß" under "Brezel" would give "groß".
      add({ name, price, parent: id, variants: name.replace(goods.name, "").trim() }, picture);
    }
  };

  const addShelf = (shelf: Shelf, parentId: number, sort: number) => {
    // Taken before the inner shelves are added, as they need it for their `pid` and move the count
    // on.
    const _id = FIRST_CATEGORY_ID + catalog.categories.length;
    const imghash = addPicture(categoryPicture(shelf.color, shelf.things));
    catalog.categories.push({ _id, name: shelf.name, pid: parentId, sort, imghash });
    for (const goods of shelf.goods ?? []) addGoods(goods, _id, shelf.color);
    shelf.shelves?.forEach((inner, index) => {
      addShelf(inner, _id, index);
    });
  };

  SHELVES.forEach((shelf, index) => {
    addShelf(shelf, TOP_CATEGORY_ID, index);
  });
  addGoods(COFFEE_TO_GO, TOP_PRODUCT_CATEGORY_ID, HOT_DRINKS.color);
  for (const goods of EXTRA_ARTICLES) addGoods(goods, NO_CATEGORY_ID, "");

  for (const product of catalog.products) {
    // A variant is not in `names`, so it takes options and parts from its parent.
    const parent = catalog.products.find(({ _id }) => _id === product.parent);
    const goods = names.get((parent ?? product).name)!;
    Object.assign(
      product,
      listParts(goods, (name) => names.get(name)!),
    );
  }
  return catalog;
}

/**
 * Gives an empty object for goods with neither options nor parts. A name that no goods carry makes
 * `entry` throw.
 */
function listParts({ options, parts }: Goods, find: (name: string) => Goods & { id: number }) {
  const entry = (name: string, sort: number) => {
    const { id, price, taxPct } = find(name);
    // `id` counts from 1, `sort` from 0.
    return { id: sort + 1, articleId: String(id), sku: `B-${id}`, name, price, tax_rate: taxPct, sort };
  };
  return {
    ...(options && {
      optionslist: options.map(({ name, isMandated }, sort) => ({
        ...entry(name, sort),
        mandated: isMandated ? 1 : 0,
      })),
    }),
    ...(parts && {
      isCompositeProduct: 1,
      articlelist: parts.map(({ name, count }, sort) => ({ ...entry(name, sort), count })),
    }),
  };
}

/** From the range that shops give out themselves, so that no other goods carry it. */
function createEan13(id: number): string {
  // Id 1000 gives 200000001000. The weights 1 and 3 alternate from the left, so the sum is 2 + 1 =
  // 3 and the check digit 7: 2000000010007.
  const digits = `20${String(id).padStart(10, "0")}`;
  const sum = [...digits].reduce((total, digit, index) => total + Number(digit) * (index % 2 ? 3 : 1), 0);
  // The outer remainder turns a 10 into 0 when the sum already ends in 0.
  return `${digits}${(10 - (sum % 10)) % 10}`;
}

const VARIETIES = ["Klassik", "Hausart", "nach altem Rezept", "Bio", "Mini", "Spezial", "der Saison", "vegan"];
const PRODUCTS_PER_CATEGORY = 60;

/** The same shop grown to a chain's central assortment: for tests of speed. */
export function createLargeCatalog(productCount: number): ShopCatalog {
  // A `productCount` at or below the size of the small catalog adds nothing.
  const catalog = createBakeryCatalog();
  // Leaves out variants and their parents, whose links a copy would break, and goods without a
  // category.
  const originals = catalog.products.filter(
    ({ parent, is_parent, categories_id }) => !parent && !is_parent && categories_id,
  );
  const firstCategoryId = FIRST_CATEGORY_ID + catalog.categories.length;
  const top = catalog.categories.filter(({ pid }) => pid === TOP_CATEGORY_ID);
  for (let index = 0; catalog.products.length < productCount; index++) {
    const categoryIndex = Math.floor(index / PRODUCTS_PER_CATEGORY);
    const parent = top[categoryIndex % top.length]!;
    const _id = FIRST_PRODUCT_ID + catalog.products.length;
    // Product 0 opens the first new category, product 60 the second; the last one may stay partly
    // filled.
    if (index % PRODUCTS_PER_CATEGORY === 0) {
      // Counts from 2, the original shelf being the first. With ten top shelves, new category 10
      // returns to the first shelf and gets number 3.
      const name = `${parent.name} ${Math.floor(categoryIndex / top.length) + 2}`;
      catalog.categories.push({
        ...parent,
        _id: firstCategoryId + categoryIndex,
        pid: parent._id,
        name,
        sort: 100 + categoryIndex,
      });
    }
    const original = originals[index % originals.length]!;
    // With eight varieties, rounds 0 to 7 end in 1 and round 8 starts over with "Klassik 2", so
    // copies of one product differ in name.
    const round = Math.floor(index / originals.length);
    // The copy keeps `imghash`, so no drawings are added.
    catalog.products.push({
      ...original,
      _id,
      name: `${original.name} ${VARIETIES[round % VARIETIES.length]} ${Math.floor(round / VARIETIES.length) + 1}`,
      sku: `B-${_id}`,
      barcode: createEan13(_id),
      categories_id: firstCategoryId + categoryIndex,
    });
  }
  return catalog;
}
