/** The layout of the database file: the one place where tables, columns and indexes are defined. */

export const DB_NAME = "orvane.db";
export const ROOT_CATEGORY_PARENT_ID = "0";
export const ROOT_PRODUCT_CATEGORY_ID = "1";

export interface TableLayout {
  /** Column name → declaration. */
  columns: Readonly<Record<string, string>>;
  constraint?: string;
}

export const TABLES = {
  settings: {
    columns: { key: "TEXT PRIMARY KEY NOT NULL", value: "TEXT" },
  },
  categories: {
    columns: {
      id: "TEXT PRIMARY KEY NOT NULL",
      name: "TEXT NOT NULL",
      parent_id: "TEXT",
      sort: "INTEGER DEFAULT 0",
      imghash: "TEXT",
      last_changed: "TEXT",
    },
  },
  products: {
    columns: {
      id: "TEXT PRIMARY KEY NOT NULL",
      sku: "TEXT",
      barcode: "TEXT",
      name: "TEXT NOT NULL",
      price: "REAL NOT NULL DEFAULT 0",
      tax_rate: "REAL DEFAULT 0",
      category_id: "TEXT",
      categories: "TEXT",
      imghash: "TEXT",
      last_changed: "TEXT",
      is_parent: "TEXT DEFAULT '0'",
      parent: "TEXT DEFAULT '0'",
      variants: "TEXT",
      is_composite_product: "TEXT DEFAULT '0'",
      deposit: "TEXT DEFAULT '0'",
      deposit_name: "TEXT",
      d_price: "REAL DEFAULT 0",
      use_stock: "TEXT DEFAULT '0'",
      stock: "REAL DEFAULT 0",
      optionslist_id: "TEXT",
      options_count: "INTEGER DEFAULT 0",
      optionslist: "TEXT DEFAULT '[]'",
      articlelist_id: "TEXT",
      articlelist_count: "INTEGER DEFAULT 0",
      articlelist: "TEXT DEFAULT '[]'",
    },
  },
  pictures: {
    columns: {
      id: "INTEGER PRIMARY KEY AUTOINCREMENT",
      imghash: "TEXT NOT NULL",
      product_id: "TEXT UNIQUE REFERENCES products(id) ON DELETE CASCADE",
      category_id: "TEXT UNIQUE REFERENCES categories(id) ON DELETE CASCADE",
      data: "BLOB",
      mime: "TEXT",
    },
    constraint:
      "CHECK ((product_id IS NOT NULL AND category_id IS NULL) OR (product_id IS NULL AND category_id IS NOT NULL))",
  },
  receipts: {
    columns: {
      id: "TEXT PRIMARY KEY NOT NULL",
      status: "TEXT NOT NULL DEFAULT 'open'",
      currency: "TEXT NOT NULL DEFAULT 'EUR'",
      total: "REAL NOT NULL DEFAULT 0",
      lines_json: "TEXT NOT NULL DEFAULT '[]'",
      created_at: "TEXT NOT NULL",
      completed_at: "TEXT",
      payment_method: "TEXT",
      cash_given: "REAL",
      cash_change: "REAL",
      return_of: "TEXT",
      reconciliation_id: "INTEGER REFERENCES reconciliations(id)",
      customer_id: "TEXT",
      external_order_number: "TEXT",
      synced: "TEXT DEFAULT '0'",
      tse_transaction_number: "TEXT",
      tse_start_json: "TEXT",
      tse_finish_json: "TEXT",
      tse_context_json: "TEXT",
      tse_error: "TEXT",
      // The reason that the backup's document is to give, or an empty text. Null: nothing is missing from the queue.
      missed_backup: "TEXT",
    },
  },
  reconciliations: {
    columns: {
      id: "INTEGER PRIMARY KEY AUTOINCREMENT NOT NULL",
      created_at: "TEXT NOT NULL",
      unsent: "TEXT NOT NULL DEFAULT ''",
      // By what failed to leave the till: texts for people, as JSON.
      failures: "TEXT NOT NULL DEFAULT '{}'",
    },
  },
  sumup_transactions: {
    columns: {
      id: "TEXT PRIMARY KEY NOT NULL",
      receipt_id: "TEXT NOT NULL REFERENCES receipts(id)",
      reader_id: "TEXT",
      client_transaction_id: "TEXT",
      foreign_transaction_id: "TEXT NOT NULL",
      transaction_code: "TEXT",
      sumup_transaction_id: "TEXT",
      card_last4: "TEXT",
      card_type: "TEXT",
      entry_mode: "TEXT",
      status: "TEXT NOT NULL DEFAULT 'pending'",
      amount_minor: "INTEGER NOT NULL DEFAULT 0",
      currency: "TEXT NOT NULL DEFAULT 'EUR'",
      watched_since: "TEXT",
      surplus: "TEXT",
      raw_json: "TEXT",
      created_at: "TEXT NOT NULL",
      updated_at: "TEXT NOT NULL",
    },
  },
  ledger: {
    columns: {
      id: "TEXT PRIMARY KEY NOT NULL",
      transaction: "TEXT NOT NULL",
      hash_version: "TEXT",
      prev_hash: "TEXT",
    },
  },
  customer: {
    columns: {
      id: "TEXT PRIMARY KEY NOT NULL",
      number: "TEXT",
      name: "TEXT",
      firstname: "TEXT",
      email: "TEXT",
      phone: "TEXT",
      note: "TEXT",
    },
  },
  s3_backup_queue: {
    columns: {
      id: "INTEGER PRIMARY KEY AUTOINCREMENT NOT NULL",
      object_key: "TEXT NOT NULL",
      event_type: "TEXT NOT NULL",
      entity_id: "TEXT",
      payload: "TEXT NOT NULL",
      status: "TEXT NOT NULL DEFAULT 'pending'",
      attempts: "INTEGER NOT NULL DEFAULT 0",
      last_error: "TEXT",
      created_at: "TEXT NOT NULL",
      updated_at: "TEXT NOT NULL",
      // Set where the content lies in `s3_backup_pieces` and `payload` is empty.
      pieces_sha256: "TEXT",
    },
  },
  // Apart from the queue: SQLite copies a row with all its content whenever its state changes.
  s3_backup_pieces: {
    columns: {
      id: "INTEGER PRIMARY KEY NOT NULL",
      object_key: "TEXT NOT NULL",
      bytes: "BLOB NOT NULL",
    },
  },
} as const satisfies Record<string, TableLayout>;

export type TableName = keyof typeof TABLES;

/** Every version of the till has them, and hardly any other program. */
export const CORE_TABLES: readonly TableName[] = ["settings", "products", "receipts"];

/** Columns that older files may lack; the schema creation adds them with their declaration above. */
export const ADDED_COLUMNS = {
  products: ["use_stock", "stock"],
  receipts: ["customer_id", "external_order_number", "synced", "missed_backup"],
  reconciliations: ["unsent", "failures"],
  sumup_transactions: ["watched_since", "surplus"],
  s3_backup_queue: ["pieces_sha256"],
} as const satisfies { [Table in TableName]?: readonly string[] };

/** Takes over what older files hold elsewhere, in one transaction with the columns that it goes to. */
export const COLUMN_FILLS: { [Table in TableName]?: string } = {
  sumup_transactions: `UPDATE sumup_transactions SET watched_since = json_extract(raw_json, '$.till.watchedSince'),
       surplus = json_extract(raw_json, '$.till.surplus'), raw_json = json_remove(raw_json, '$.till')
     WHERE instr(raw_json, '"till"') > 0 AND json_valid(raw_json)`,
};

/** Code points of all that `trim` takes away in JavaScript; SQLite's takes spaces alone unless it is told. */
const WHITE_SPACE = [
  ...[0x09, 0x0a, 0x0b, 0x0c, 0x0d, 0x20, 0xa0, 0x1680, 0x2000, 0x2001, 0x2002, 0x2003, 0x2004, 0x2005, 0x2006, 0x2007],
  ...[0x2008, 0x2009, 0x200a, 0x2028, 0x2029, 0x202f, 0x205f, 0x3000, 0xfeff],
];

/** An index on an expression serves only queries that repeat it. */
export const trimmedSql = (column: string): string => `TRIM(${column}, char(${WHITE_SPACE}))`;

export const CATALOG_INDEXES = [
  "idx_products_parent ON products(parent)",
  "idx_products_category_parent ON products(category_id, parent)",
  "idx_products_name ON products(name)",
  // What a scanner reads is either of them.
  `idx_products_barcode ON products(${trimmedSql("barcode")})`,
  `idx_products_sku ON products(${trimmedSql("sku")})`,
  "idx_categories_parent_id ON categories(parent_id)",
  // Without it, looking for a shared picture reads through all of them.
  "idx_pictures_imghash ON pictures(imghash)",
  // Side by side, they tell which pictures are missing without a look at the rows.
  "idx_products_picture ON products(id, imghash)",
  "idx_pictures_product ON pictures(product_id, imghash)",
];

/** A partial index serves only queries that repeat its condition word for word. */
export const SALES_INDEXES = [
  "idx_receipts_reconciliation_created ON receipts(reconciliation_id, created_at)",
  "idx_receipts_open_period ON receipts(reconciliation_id, status, completed_at, created_at)",
  "idx_receipts_return_of ON receipts(return_of)",
  `idx_receipts_missing_tse_start ON receipts(created_at ASC)
     WHERE status IN ('open', 'parked') AND (tse_transaction_number IS NULL OR tse_transaction_number = '')`,
  `idx_receipts_missing_tse_finish ON receipts(completed_at ASC, created_at ASC)
     WHERE status IN ('paid', 'cancelled')
       AND (tse_finish_json IS NULL OR tse_finish_json = '' OR tse_finish_json = 'null')
       AND (tse_error IS NULL OR tse_error = '')`,
  `idx_receipts_missing_tse_key ON receipts(completed_at DESC)
     WHERE instr(tse_context_json, '"publicKey":""') > 0`,
  `idx_receipts_paid_reconciled_noncard ON receipts(reconciliation_id, total)
     WHERE status = 'paid' AND reconciliation_id IS NOT NULL
       AND (payment_method IS NULL OR payment_method = 'cash')`,
  "idx_receipts_open_created ON receipts(created_at DESC) WHERE status = 'open'",
  // Nearly always empty, and asked for at each start.
  "idx_receipts_failed ON receipts(status) WHERE status = 'failed'",
  "idx_receipts_parked_pending ON receipts(status) WHERE status IN ('parked', 'pending')",
  "idx_receipts_blocking_open ON receipts(status) WHERE status IN ('open', 'parked', 'pending')",
  // An order finds its receipt by either number, in any letter case.
  "idx_receipts_external_order_nocase ON receipts(external_order_number COLLATE NOCASE)",
  "idx_receipts_id_nocase ON receipts(id COLLATE NOCASE)",
  // The order of the history, whose next page starts after the last entry held.
  "idx_receipts_history ON receipts(COALESCE(completed_at, created_at), created_at, id)",
  "idx_receipts_period_history ON receipts(reconciliation_id, COALESCE(completed_at, created_at), created_at, id)",
  "idx_reconciliations_created ON reconciliations(created_at)",
  // Asked for after every sale; without it each one reads through all receipts ever made.
  `idx_receipts_not_uploaded ON receipts(COALESCE(completed_at, created_at))
     WHERE status = 'paid' AND (synced IS NULL OR synced IN ('', '0'))`,
  "idx_receipts_missed_backup ON receipts(created_at) WHERE missed_backup IS NOT NULL",
  "idx_sumup_transactions_receipt ON sumup_transactions(receipt_id)",
  "idx_sumup_transactions_client ON sumup_transactions(client_transaction_id)",
  "idx_sumup_transactions_watched ON sumup_transactions(created_at) WHERE watched_since <> ''",
  "idx_s3_backup_queue_status_created ON s3_backup_queue(status, created_at ASC)",
  "idx_s3_backup_queue_attempts ON s3_backup_queue(attempts, created_at)",
  "idx_s3_backup_pieces_key ON s3_backup_pieces(object_key)",
];

export function createTableSql(table: TableName): string {
  const { columns, constraint }: TableLayout = TABLES[table];
  const parts = Object.entries(columns).map(([name, declaration]) => `"${name}" ${declaration}`);
  if (constraint) parts.push(constraint);
  return `CREATE TABLE IF NOT EXISTS ${table} (${parts.join(", ")})`;
}
