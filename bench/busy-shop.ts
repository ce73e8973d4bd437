/*
 * Prepares a shop whose database already holds many paid receipts and, if wanted, some parked
 * ones. The shop is started once so that its data folder and products exist, then its till is
 * closed and the rows are written straight into the database file. The caller gets the same shop
 * object back, extended by its goods, and has to restart the till itself.
 */
import { join } from "node:path";
import Database from "better-sqlite3";
import { type Shop, type ShopOptions, startShop } from "../e2e/harness/shop";
import { DB_NAME } from "../src/storage/schema-layout";

export interface BusyShop extends Shop {
  /** Products with a barcode. */
  goods: { id: string; name: string; barcode: string; price: number }[];
}

export interface BusyShopOptions extends ShopOptions {
  receiptCount?: number;
  /** The receipts that wait, with their number of lines. */
  parked?: Record<string, number>;
}

/** A shop after some months, its till stopped. */
export async function prepareBusyShop(options: BusyShopOptions): Promise<BusyShop> {
  // What is not named here goes on to startShop unchanged.
  const { productCount = 10_000, receiptCount = 50_000, parked = {}, ...others } = options;
  const shop = await startShop({ productCount, ...others });
  // The till must have let go of the file before this process writes to it.
  await shop.till.close();
  const file = new Database(join(shop.till.dataFolder, DB_NAME));
  const goods = file
    .prepare("SELECT id, name, barcode, price FROM products WHERE barcode <> '' ORDER BY id DESC LIMIT 250")
    .all() as BusyShop["goods"];
  // Takes the first products of goods, so a receipt can have at most 250 lines, however many are
  // asked for.
  const linesOf = (count: number) =>
    JSON.stringify(
      goods.slice(0, count).map(({ id, name, price }) => ({
        id: `line-${id}`,
        productId: id,
        name,
        price,
        qty: 1,
        taxRate: 7,
        rebatePct: 0,
      })),
    );
  file.exec("INSERT INTO reconciliations (id, created_at) VALUES (1, '2026-01-01T20:00:00.000Z')");
  // json_each turns the array into one row per number, so a single statement writes all receipts.
  // By default they run from A-0 to A-49999, and the number is also the transaction number.
  file
    .prepare(
      `INSERT INTO receipts (id, status, total, lines_json, created_at, completed_at, payment_method,
         reconciliation_id, synced, tse_transaction_number, tse_start_json, tse_finish_json)
       SELECT 'A-' || value, 'paid', 28, ?, '2026-01-01T08:00:00.000Z', '2026-01-01T08:01:00.000Z', 'cash', 1, '1',
         value, '{}', '{"signatureValue":"c2lnbmVk"}'
       FROM json_each(?)`,
    )
    .run(linesOf(4), JSON.stringify(Array.from({ length: receiptCount }, (_, id) => id)));
  // Parked receipts name no reconciliation, unlike the paid ones above.
  const park = file.prepare("INSERT INTO receipts (id, status, lines_json, created_at) VALUES (?, 'parked', ?, ?)");
  for (const [id, count] of Object.entries(parked)) park.run(id, linesOf(count), new Date().toISOString());
  file.close();
  return Object.assign(shop, { goods });
}
