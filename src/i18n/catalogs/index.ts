/*
 * Joins the text groups of each language into one catalog, so that a dotted key such as
 * email.failures.login leads to the same text in English and in German. Both languages export
 * their groups under equal names, which is why the imports carry the prefixes en and de. The
 * English catalog sets the shape and the German one is typed after it. To add a group, write it
 * for both languages, import both and enter them under the same name in both catalogs.
 */
import { about as deAbout } from "./de/about";
import { admin as deAdmin } from "./de/admin";
import { androidOffer as deAndroidOffer } from "./de/androidOffer";
import { backupStatus as deBackupStatus } from "./de/backupStatus";
import { baseInfo as deBaseInfo } from "./de/baseInfo";
import { cash as deCash } from "./de/cash";
import { catalog as deCatalog } from "./de/catalog";
import { checkout as deCheckout } from "./de/checkout";
import { common as deCommon } from "./de/common";
import { customer as deCustomer } from "./de/customer";
import { customerDisplay as deCustomerDisplay } from "./de/customerDisplay";
import { customSettings as deCustomSettings } from "./de/customSettings";
import { databaseLocked as deDatabaseLocked } from "./de/databaseLocked";
import { databaseReset as deDatabaseReset } from "./de/databaseReset";
import { demo as deDemo } from "./de/demo";
import { email as deEmail } from "./de/email";
import { errors as deErrors } from "./de/errors";
import { format as deFormat } from "./de/format";
import { importExport as deImportExport } from "./de/importExport";
import { paymentTerminal as dePaymentTerminal } from "./de/paymentTerminal";
import { pos as dePos } from "./de/pos";
import { priceEditor as dePriceEditor } from "./de/priceEditor";
import { print as dePrint } from "./de/print";
import { printer as dePrinter } from "./de/printer";
import { printerStatus as dePrinterStatus } from "./de/printerStatus";
import { receipt as deReceipt } from "./de/receipt";
import { recon as deRecon } from "./de/recon";
import { settings as deSettings } from "./de/settings";
import { sumup as deSumup } from "./de/sumup";
import { sync as deSync } from "./de/sync";
import { syncStatus as deSyncStatus } from "./de/syncStatus";
import { tse as deTse } from "./de/tse";
import { tseStatus as deTseStatus } from "./de/tseStatus";
import { ui as deUi } from "./de/ui";
import { about as enAbout } from "./en/about";
import { admin as enAdmin } from "./en/admin";
import { androidOffer as enAndroidOffer } from "./en/androidOffer";
import { backupStatus as enBackupStatus } from "./en/backupStatus";
import { baseInfo as enBaseInfo } from "./en/baseInfo";
import { cash as enCash } from "./en/cash";
import { catalog as enCatalog } from "./en/catalog";
import { checkout as enCheckout } from "./en/checkout";
import { common as enCommon } from "./en/common";
import { customer as enCustomer } from "./en/customer";
import { customerDisplay as enCustomerDisplay } from "./en/customerDisplay";
import { customSettings as enCustomSettings } from "./en/customSettings";
import { databaseLocked as enDatabaseLocked } from "./en/databaseLocked";
import { databaseReset as enDatabaseReset } from "./en/databaseReset";
import { demo as enDemo } from "./en/demo";
import { email as enEmail } from "./en/email";
import { errors as enErrors } from "./en/errors";
import { format as enFormat } from "./en/format";
import { importExport as enImportExport } from "./en/importExport";
import { paymentTerminal as enPaymentTerminal } from "./en/paymentTerminal";
import { pos as enPos } from "./en/pos";
import { priceEditor as enPriceEditor } from "./en/priceEditor";
import { print as enPrint } from "./en/print";
import { printer as enPrinter } from "./en/printer";
import { printerStatus as enPrinterStatus } from "./en/printerStatus";
import { receipt as enReceipt } from "./en/receipt";
import { recon as enRecon } from "./en/recon";
import { settings as enSettings } from "./en/settings";
import { sumup as enSumup } from "./en/sumup";
import { sync as enSync } from "./en/sync";
import { syncStatus as enSyncStatus } from "./en/syncStatus";
import { tse as enTse } from "./en/tse";
import { tseStatus as enTseStatus } from "./en/tseStatus";
import { ui as enUi } from "./en/ui";

/** Nested groups whose leaves are all texts; a dotted key names the path to one text. */
export interface TranslationCatalog {
  /**
   * The type refers to itself, so groups may nest to any depth: email.failures.login passes
   * through two groups before it reaches a text. readonly bars assignments through this type but
   * does not freeze the object at run time.
   */
  readonly [name: string]: string | TranslationCatalog;
}

// Users see this order in the language key editor and in downloaded templates.
export const englishCatalog = {
  common: enCommon,
  format: enFormat,
  priceEditor: enPriceEditor,
  errors: enErrors,
  databaseLocked: enDatabaseLocked,
  demo: enDemo,
  about: enAbout,
  androidOffer: enAndroidOffer,
  settings: enSettings,
  baseInfo: enBaseInfo,
  admin: enAdmin,
  email: enEmail,
  sync: enSync,
  printer: enPrinter,
  sumup: enSumup,
  tse: enTse,
  ui: enUi,
  customSettings: enCustomSettings,
  backupStatus: enBackupStatus,
  importExport: enImportExport,
  databaseReset: enDatabaseReset,
  pos: enPos,
  recon: enRecon,
  receipt: enReceipt,
  customer: enCustomer,
  catalog: enCatalog,
  cash: enCash,
  paymentTerminal: enPaymentTerminal,
  syncStatus: enSyncStatus,
  tseStatus: enTseStatus,
  printerStatus: enPrinterStatus,
  checkout: enCheckout,
  print: enPrint,
  customerDisplay: enCustomerDisplay,
} satisfies TranslationCatalog;

/**
 * Typing it as the English catalog makes the compiler reject a German group that lacks a text,
 * while satisfies above keeps the exact English keys for this purpose instead of widening them to
 * any name. The check has limits. An extra text inside an imported German group passes, because
 * excess keys are checked only in a literal written in place. Each text is a plain string to the
 * compiler, so a misspelled token, say {{numer}} for {{number}}, passes too. A German group
 * entered under the wrong English name fails only if it lacks keys of that group.
 */
export const germanCatalog: typeof englishCatalog = {
  common: deCommon,
  format: deFormat,
  priceEditor: dePriceEditor,
  errors: deErrors,
  databaseLocked: deDatabaseLocked,
  demo: deDemo,
  about: deAbout,
  androidOffer: deAndroidOffer,
  settings: deSettings,
  baseInfo: deBaseInfo,
  admin: deAdmin,
  email: deEmail,
  sync: deSync,
  printer: dePrinter,
  sumup: deSumup,
  tse: deTse,
  ui: deUi,
  customSettings: deCustomSettings,
  backupStatus: deBackupStatus,
  importExport: deImportExport,
  databaseReset: deDatabaseReset,
  pos: dePos,
  recon: deRecon,
  receipt: deReceipt,
  customer: deCustomer,
  catalog: deCatalog,
  cash: deCash,
  paymentTerminal: dePaymentTerminal,
  syncStatus: deSyncStatus,
  tseStatus: deTseStatus,
  printerStatus: dePrinterStatus,
  checkout: deCheckout,
  print: dePrint,
  customerDisplay: deCustomerDisplay,
};
