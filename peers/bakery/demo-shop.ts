/*
 * Puts together the shop that a demo till syncs with: a catalog, a fixed list of customers and
 * orders made from both. Customer numbers are derived from the position in the list in two places,
 * which have to agree for an order to find its customer.
 */
import { createHash } from "node:crypto";
import { type ReceivedOrder, type ServerRow, SyncShop } from "../sync/shop";
import { createBakeryCatalog, createLargeCatalog, type ShopCatalog } from "./catalog";

const CUSTOMERS = [
  "Hotel Krone",
  "Gasthaus Zur Linde",
  "Kita Sonnenschein",
  "Grundschule am Park",
  "Praxis Dr. Amsel",
  "Seniorenheim Birkenhof",
  "Sportverein Musterstadt",
  "Stadtbücherei",
  "Autohaus Falke",
  "Blumen Rosenrot",
];

const listCustomers = (): ServerRow[] =>
  CUSTOMERS.map((name, at) => ({ _id: at + 1, customerNumber: String(10_001 + at), name }));

/** Ordered by telephone, to be collected in the café. */
function listOrders({ products }: ShopCatalog): ReceivedOrder[] {
  // Parents of variants are not sold themselves, so only their variants can be ordered.
  const sold = products.filter(({ categories_id, is_parent }) => categories_id && !is_parent);
  // Each order takes three products, seven apart: the first order rows 0 to 2, the second rows 7
  // to 9, in quantities of 5, 10 and 15.
  return CUSTOMERS.slice(0, 5).map((name, at) => ({
    orderId: `V-${at + 1}`,
    orderNumber: String(50_001 + at),
    externalOrderNumber: "",
    customerNumber: String(10_001 + at),
    creationDate: "2026-12-24 16:30:00",
    currencyIso: "EUR",
    shippingName: `Abholung ${name}`,
    orderItems: sold.slice(at * 7, at * 7 + 3).map((product, item) => ({
      orderItemId: `${at + 1}-${item + 1}`,
      productId: String(product._id),
      sku: product.sku,
      name: product.name,
      quantity: String((item + 1) * 5),
      priceGross: String(product.price),
      vat: String(product.tax),
      isReturn: "0",
    })),
  }));
}

/** What the demo till is paired with. */
export function createDemoShop(productCount = 0): SyncShop {
  const catalog = productCount > 0 ? createLargeCatalog(productCount) : createBakeryCatalog();
  // The rows contain the picture hashes, so a changed drawing alters the digest too. Its first two
  // bytes become the shop's number, 0 to 65535.
  const digest = createHash("sha256")
    .update(JSON.stringify([catalog.categories, catalog.products]))
    .digest();
  return new SyncShop({
    catalog,
    customers: listCustomers(),
    orders: listOrders(catalog),
    companyUuid: "5f0a7c1e-3d7b-4f0e-9a55-6b1d2c8e4f90",
    // Another assortment is another shop, so that the till replaces its goods.
    mandantId: String(digest.readUInt16BE()),
  });
}
