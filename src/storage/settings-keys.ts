/** Field name → key in table `settings`, one map per group. Stored databases, backups and settings QR codes rely on the keys. */

export const BASE_INFO_KEYS = {
  company: "company",
  locationName: "locationname",
  address: "address",
  zip: "zip",
  city: "city",
  currency: "currency",
  revenueTaxId: "revenuetaxid",
  language: "language",
  receiptPrefix: "receiptprefix",
  receiptNumberLength: "receiptnumberlength",
  receiptNextNumber: "receiptnextnumber",
} as const;

/**
 * The keys can't be derived from the field names: `requireAdminToCreateCustomer` is stored as
 * "requireadmincustomer". A field may be renamed, its key may not.
 */
export const ADMIN_KEYS = {
  adminPin: "adminpin",
  requireAdminToCreateCustomer: "requireadmincustomer",
  requireAdminToDeliverInvoice: "requireadmindeliver",
  requireAdminForSettings: "requireadminsettings",
} as const;

/**
 * `themeMode` is stored as "uitheme", without "mode".
 */
export const UI_KEYS = { tileSize: "uitilesize", themeMode: "uitheme" } as const;

/**
 * A row of its own beside "language" in `BASE_INFO_KEYS`; writing one leaves the other as it is.
 */
export const CUSTOM_LANGUAGE_KEY = "customlanguage";
export const CUSTOM_THEME_KEY = "customtheme";

/**
 * All groups share one table whose primary key is the key, so the prefix is needed: `mode` also
 * exists in `TSE_KEYS`, and two equal keys would overwrite each other's value.
 */
export const CUSTOMER_DISPLAY_KEYS = {
  mode: "customerdisplaymode",
  displayOn: "customerdisplayon",
  targetTerminalId: "customerdisplaytargetid",
} as const;

/**
 * `SECRET_SETTING_KEYS` lists its members by hand. A further password added here has to be entered
 * there too.
 */
export const EMAIL_KEYS = {
  emailSender: "emailsender",
  smtpHost: "smtphost",
  smtpPort: "smtpport",
  smtpUser: "smtpuser",
  smtpPassword: "smtppassword",
  backupEmailReceiver: "backupemailreceiver",
  reconciliationEmailReceiver: "reconciliationemailreceiver",
} as const;

/**
 * `S3_ARCHIVE_NOT_KEPT_KEY` shares the prefix but is no member, so code that walks this group
 * doesn't meet it.
 */
export const S3_BACKUP_KEYS = {
  bucket: "s3backupbucket",
  region: "s3backupregion",
  accessKey: "s3backupaccesskey",
  secretKey: "s3backupsecretkey",
} as const;

/** Why the latest archive of the TSE is missing from the bucket, as a text for people. */
export const S3_ARCHIVE_NOT_KEPT_KEY = "s3backuparchivenotkept";

/**
 * `cashRegisterId` is the one key here without "tse" in it. The keys of the `epson` fields begin
 * with "epsontse", which keeps them apart from "epsonprinters" in `PRINTER_KEYS`. Seven of these
 * keys are listed as secret.
 */
export const TSE_KEYS = {
  mode: "tsemode",
  epsonPrinterId: "epsontseprinterid",
  serverHost: "tseserverhost",
  serverPort: "tseserverport",
  bindPin: "tsebindpin",
  cashRegisterId: "cashregisterid",
  authToken: "tseauthtoken",
  epsonPort: "epsontseport",
  epsonSecretKey: "epsontsesecretkey",
  epsonPuk: "epsontsepuk",
  epsonAdminPin: "epsontseadminpin",
  epsonTimeAdminPin: "epsontsetimeadminpin",
  epsonEnabled: "epsontseenabled",
  epsonRefusedPins: "epsontserefusedpins",
} as const;

/**
 * Each key is one row with one text, so `printers` and `zplPrinters` must fit whatever they hold
 * into a single value.
 */
export const PRINTER_KEYS = {
  printers: "epsonprinters",
  receiptPrinterId: "receiptprinterid",
  transport: "printertransport",
  ip: "printerip",
  bleTarget: "printerbletarget",
  usbTarget: "printerusbtarget",
  bleName: "printerblename",
  receiptTemplate: "receipttemplate",
  returnReceiptTemplate: "returnreceipttemplate",
  reconciliationTemplate: "reconciliationtemplate",
  zplPrinters: "zplprinters",
} as const;

/**
 * `apiKey`, `affiliateKey` and `iotKey` are also in `SECRET_SETTING_KEYS`, which goes by the
 * stored key: "sumupapikey", not `apiKey`.
 */
export const SUMUP_KEYS = {
  merchantCode: "sumupmerchantcode",
  apiKey: "sumupapikey",
  affiliateKey: "sumupaffiliatekey",
  webhook: "sumupwebhook",
  readerId: "sumupreaderid",
  ownerId: "sumupownerid",
  pairedReaders: "sumuppairedreaders",
  iotEndpoint: "sumupiotendpoint",
  iotCert: "sumupiotcert",
  iotKey: "sumupiotkey",
  iotCa: "sumupiotca",
  cardVariant: "sumupcardvariant",
} as const;

/**
 * From `lastChangedProduct` on, the keys are in mixed case and must stay so: SQLite compares them
 * with regard to case, and "lastchangedproduct" would be another row. For the two `AtDeletions`
 * fields, the key has "lastChanged" in front. Counts are kept as text too, as the column is TEXT.
 */
export const SYNC_KEYS = {
  host: "synchost",
  port: "syncport",
  cert: "synccert",
  authToken: "syncauthtoken",
  mandantId: "syncmandantid",
  boundHost: "syncboundhost",
  boundMandantId: "syncboundmandantid",
  companyUuid: "synccompanyuuid",
  pendingShopWipe: "syncpendingshopwipe",
  companyUuidBlocked: "synccompanyuuidblocked",
  enabled: "syncenabled",
  lastChangedProduct: "lastChangedProduct",
  lastChangedCategory: "lastChangedCategory",
  lastChangedCustomer: "lastChangedCustomer",
  lastChangedDeletedEntity: "lastChangedDeletedEntity",
  productAtDeletions: "lastChangedProductAtDeletions",
  categoryAtDeletions: "lastChangedCategoryAtDeletions",
  lastInitProductCount: "lastInitProductCount",
  lastInitCategoryCount: "lastInitCategoryCount",
  lastInitCustomerCount: "lastInitCustomerCount",
  lastInitDeletedEntityCount: "lastInitDeletedEntityCount",
  lastInitVersion: "lastInitVersion",
  lastInitCompanyName: "lastInitCompanyName",
  lastInitAt: "lastInitAt",
} as const;

/**
 * Kept among the settings, so it turns up in a snapshot of them. The schema upgrades read and
 * write it as plain digits, such as "2".
 */
export const DB_VERSION_SETTING_KEY = "dbversion";
/** Their values never reach a log. */
export const SECRET_SETTING_KEYS: ReadonlySet<string> = new Set([
  ADMIN_KEYS.adminPin,
  EMAIL_KEYS.smtpPassword,
  S3_BACKUP_KEYS.accessKey,
  S3_BACKUP_KEYS.secretKey,
  TSE_KEYS.bindPin,
  TSE_KEYS.authToken,
  TSE_KEYS.epsonSecretKey,
  TSE_KEYS.epsonPuk,
  TSE_KEYS.epsonAdminPin,
  TSE_KEYS.epsonTimeAdminPin,
  TSE_KEYS.epsonRefusedPins,
  SUMUP_KEYS.apiKey,
  SUMUP_KEYS.affiliateKey,
  SUMUP_KEYS.iotKey,
  SYNC_KEYS.authToken,
]);
