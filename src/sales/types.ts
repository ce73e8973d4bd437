/** Records of the sales core. Money is gross, in currency units; `money.ts` holds the rules. Times are ISO 8601, UTC, with milliseconds. */

export type ReceiptStatus = "open" | "parked" | "pending" | "paid" | "cancelled" | "failed";
export type PaymentMethod = "cash" | "card" | "invoice";
export type CashMovementKind = "deposit" | "withdrawal";

export interface ReceiptLine {
  id: string;
  productId: string | null;
  /** Some kinds of line leave it out; missing means empty. */
  sku?: string;
  name: string;
  /** Negative in returns and withdrawals. */
  qty: number;
  /** Gross unit price; null marks a line that still needs one before checkout. */
  price: number | null;
  /** Percent; strictly between 0 and 1 it is a fraction. */
  taxRate: number;
  rebatePct: number;
  imghash?: string;
  /** Stays null where product id or `imghash` lead to the picture: lines are rewritten with every change. */
  imageUri?: string | null;
  isSmoothTotal?: true;
  cashMovement?: CashMovementKind;
  /** In a return: id of the sold line that comes back. */
  returnedFromLineId?: string;
  /** In the last return of a receipt: what rounding the returns has left, usually a cent. Part of the line's total. */
  settlement?: number;
  note?: string;
}

export interface ReceiptTseStart {
  transactionNumber: string;
  signatureCounter: string;
  signatureValue: string;
  logTime: string;
  serialNumber: string;
  /** The till's id at the TSE when it asked; missing in older receipts. */
  clientId?: string;
}

export interface ReceiptTseFinish {
  signatureCounter: string;
  signatureValue: string;
  logTime: string;
  processType: string;
}

export interface ReceiptTseContext {
  clientId: string;
  processData: string;
  publicKey: string;
  algorithm: string;
  timeFormat: string;
  signingTimeFormat: string;
  note?: string;
}

/** Backups write the members in this order. */
export interface Receipt {
  id: string;
  status: ReceiptStatus;
  currency: string;
  total: number;
  lines: ReceiptLine[];
  note?: string;
  createdAt: string;
  completedAt: string | null;
  paymentMethod: PaymentMethod | null;
  cashGiven: number | null;
  cashChange: number | null;
  returnOf: string | null;
  reconciliationId: number | null;
  customerNumber: string | null;
  externalOrderNumber: string | null;
  synced: boolean;
  tseTransactionNumber: string | null;
  tseStart: ReceiptTseStart | null;
  tseFinish: ReceiptTseFinish | null;
  tseContext: ReceiptTseContext | null;
  tseError: string | null;
}

export interface ReceiptWriteArgs {
  id: string;
  currency: string;
  total: number;
  lines: ReceiptLine[];
}

export interface ReceiptListRow {
  id: string;
  status: ReceiptStatus;
  currency: string;
  total: number;
  createdAt: string;
  completedAt: string | null;
  paymentMethod: PaymentMethod | null;
  customerNumber: string | null;
  externalOrderNumber: string | null;
  returnOf: string | null;
  lineCount: number;
  tseFinish: 1 | null;
  tseError: string | null;
  hasReturns: 0 | 1;
}

export interface ReceiptPage {
  items: ReceiptListRow[];
  hasMore: boolean;
}

export interface ReturnedLine extends ReceiptLine {
  returnedQty: number;
  fullyReturned: boolean;
  partiallyReturned: boolean;
}

export interface ReceiptReturnMeta extends Receipt {
  lines: ReturnedLine[];
  hasReturns: boolean;
  returnReceipts: Receipt[];
  canReturn: boolean;
}

export interface ArticleListEntry {
  id: string | number | null;
  articleId: string;
  sku: string;
  name: string;
  count: number;
  sort: number;
}

export interface ProductOption extends ArticleListEntry {
  mandated: boolean;
  price: number;
  taxRate: number;
}

export interface CatalogProductItem {
  id: string;
  type: "product";
  name: string;
  sku: string;
  categoryId: string;
  imghash: string;
  price: number;
  taxRate: number;
  /** The picture is read when this is first asked for. To compare items, take `pictureHash`. */
  readonly imageUri: string | null;
  /** Hash of the picture that `imageUri` shows, or empty. Only the catalog's layers have it. */
  pictureHash?: string;
  /** Above 0 the tile opens the variant picker instead of selling. */
  variantCount: number;
  variantMinPrice: number | null;
  variantMaxPrice: number | null;
  variantLabel: string;
  useStock: boolean;
  stock: number;
  optionslistId: string | null;
  optionsCount: number;
  optionslist: ProductOption[];
  articlelistId: string | null;
  articlelistCount: number;
  articlelist: ArticleListEntry[];
}

export interface CatalogCategoryItem {
  id: string;
  type: "category";
  name: string;
  parentId: string;
  imghash: string;
  price: null;
  readonly imageUri: string | null;
  pictureHash: string;
}

export type CatalogItem = CatalogProductItem | CatalogCategoryItem;

export interface ProductStockInfo {
  id: string;
  sku: string;
  barcode: string;
  useStock: boolean;
  stock: number;
}

export interface ShowcaseProduct {
  id: string;
  sku: string;
  name: string;
  price: number;
  taxRate: number;
  imghash: string;
  hasImage: boolean;
}

export interface ShowroomShelfProduct {
  id: string;
  name: string;
  sku: string;
  barcode: string;
  price: number;
  taxRate: number;
  categoryId: string;
  useStock: boolean;
  stock: number;
  image?: string;
}

export interface CatalogPictureNeed {
  id: string;
  imghash: string;
  kind: "category" | "product";
}

export interface Customer {
  id: string;
  number: string;
  name: string;
  firstname: string;
  email: string;
  phone: string;
  note: string;
}

/** Records of the shop's server. Names and types of their values vary with its version. */
export type SyncCategoryRow = Readonly<Record<string, unknown>>;
export type SyncProductRow = Readonly<Record<string, unknown>>;
export type SyncCustomerRow = Readonly<Record<string, unknown>>;

/** What a shop's order brings to the till; values come from outside and are read leniently. */
export interface SyncOrderItem {
  orderItemId?: string | number | null;
  productId?: string | number | null;
  sku?: string | null;
  name?: string | null;
  quantity?: string | number | null;
  priceGross?: string | number | null;
  priceNet?: string | number | null;
  vat?: string | number | null;
  isReturn?: string | number | null;
}

export interface SyncOrder {
  orderId?: string | number | null;
  creationDate?: string | null;
  shippingName?: string | null;
  orderItems?: SyncOrderItem[] | null;
  externalOrderNumber?: string | null;
  orderNumber?: string | null;
  customerNumber?: string | null;
  currencyIso?: string | null;
}

export interface Reconciliation {
  id: number;
  createdAt: string;
}

export interface TaxRow {
  rate: number;
  net: number;
  tax: number;
  gross: number;
}

export interface CancelledReceiptEntry {
  id: string;
  reason: "";
  net: number;
  gross: number;
}

/** All money in whole cents. The printed report, its text form and its backup read these names. */
export interface PeriodMetrics {
  firstReceipt: Receipt | null;
  lastReceipt: Receipt | null;
  salesCount: number;
  salesNet: number;
  salesGross: number;
  returnsCount: number;
  returnsNet: number;
  returnsGross: number;
  netTotal: number;
  taxTotal: number;
  grossTotal: number;
  cancelled: CancelledReceiptEntry[];
  cashBalanceOld: number;
  cashGross: number;
  deposits: number;
  depositsCount: number;
  withdrawals: number;
  withdrawalsCount: number;
  nonCashChange: number;
  tips: number;
  cashBalance: number;
  cashCounted: number;
  cashDifference: number;
  cashBalanceNew: number;
  taxRows: TaxRow[];
  paymentTotals: { cash: number; card: number };
  paymentTotal: number;
}

export interface OpenPeriodMetrics extends PeriodMetrics {
  currency: string;
  receiptCount: number;
}

export interface ReconciliationReport extends PeriodMetrics {
  reconciliation: Reconciliation;
  previousReconciliation: Reconciliation | null;
  currency: string;
  cashRegisterId: string;
  serial: string;
  company: string;
  locationName: string;
  address: string;
  zip: string;
  city: string;
  revenueTaxId: string;
}
