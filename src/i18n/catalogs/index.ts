import { about as deAbout } from "./de/about";
import { admin as deAdmin } from "./de/admin";
import { androidOffer as deAndroidOffer } from "./de/androidOffer";
import { backupStatus as deBackupStatus } from "./de/backupStatus";
import { baseInfo as deBaseInfo } from "./de/baseInfo";
import { common as deCommon } from "./de/common";
import { customSettings as deCustomSettings } from "./de/customSettings";
import { databaseLocked as deDatabaseLocked } from "./de/databaseLocked";
import { databaseReset as deDatabaseReset } from "./de/databaseReset";
import { demo as deDemo } from "./de/demo";
import { email as deEmail } from "./de/email";
import { errors as deErrors } from "./de/errors";
import { format as deFormat } from "./de/format";
import { importExport as deImportExport } from "./de/importExport";
import { priceEditor as dePriceEditor } from "./de/priceEditor";
import { printer as dePrinter } from "./de/printer";
import { settings as deSettings } from "./de/settings";
import { sumup as deSumup } from "./de/sumup";
import { sync as deSync } from "./de/sync";
import { tse as deTse } from "./de/tse";
import { ui as deUi } from "./de/ui";
import { about as enAbout } from "./en/about";
import { admin as enAdmin } from "./en/admin";
import { androidOffer as enAndroidOffer } from "./en/androidOffer";
import { backupStatus as enBackupStatus } from "./en/backupStatus";
import { baseInfo as enBaseInfo } from "./en/baseInfo";
import { common as enCommon } from "./en/common";
import { customSettings as enCustomSettings } from "./en/customSettings";
import { databaseLocked as enDatabaseLocked } from "./en/databaseLocked";
import { databaseReset as enDatabaseReset } from "./en/databaseReset";
import { demo as enDemo } from "./en/demo";
import { email as enEmail } from "./en/email";
import { errors as enErrors } from "./en/errors";
import { format as enFormat } from "./en/format";
import { importExport as enImportExport } from "./en/importExport";
import { priceEditor as enPriceEditor } from "./en/priceEditor";
import { printer as enPrinter } from "./en/printer";
import { settings as enSettings } from "./en/settings";
import { sumup as enSumup } from "./en/sumup";
import { sync as enSync } from "./en/sync";
import { tse as enTse } from "./en/tse";
import { ui as enUi } from "./en/ui";

/** Nested groups whose leaves are all texts; a dotted key names the path to one text. */
export interface TranslationCatalog {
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
} satisfies TranslationCatalog;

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
};
