/*
 * Holds the one platform that the running build has installed and gives the rest of the app access
 * to it. A build passes its database engine, HTTPS client and modules to the install function once
 * they are ready; callers then fetch the whole platform or a single module by name. The modules
 * are partial, so each caller has to cope with one that is absent.
 */
import type { CrashReportUrlModule } from "./crash-report-url";
import type { DatabaseBackupModule } from "./database-backup";
import type { EpsonBlePrinterModule } from "./epson-printer";
import type { EpsonTseModule } from "./epson-tse";
import type { HttpsClient } from "./https";
import type { IotMqttModule } from "./iot-mqtt";
import type { QrCodeScanModule } from "./qr-code-scan";
import type { SampleAssetModule } from "./sample-asset";
import type { SettingsFileModule } from "./settings-file";
import type { ShareImageModule } from "./share-image";
import type { SmtpMailModule } from "./smtp-mail";
import type { SqliteEngine } from "./sqlite";
import type { StoredUploadModule } from "./stored-upload";
import type { SumUpMerchantModule } from "./sumup-merchant";
import type { SystemBarColorModule } from "./system-bar-color";
import type { ZplPrinterModule } from "./zpl-printer";

/** Everything that differs between the builds. Callers ask whether a module is there, never which build runs. */
export interface NativeModules {
  SettingsFile: SettingsFileModule;
  CrashReportUrl: CrashReportUrlModule;
  SystemBarColor: SystemBarColorModule;
  EpsonTseModule: EpsonTseModule;
  EpsonBlePrinter: EpsonBlePrinterModule;
  ZplPrinterModule: ZplPrinterModule;
  IotMqtt: IotMqttModule;
  SumUpMerchant: SumUpMerchantModule;
  ShareImage: ShareImageModule;
  SampleAsset: SampleAssetModule;
  StoredUpload: StoredUploadModule;
  DatabaseBackup: DatabaseBackupModule;
  SmtpMail: SmtpMailModule;
  QrCodeScan: QrCodeScanModule;
}

export interface Platform {
  sqlite: SqliteEngine;
  https: HttpsClient;
  modules: Partial<NativeModules>;
  /** Only where the page's own storage outlives a start. */
  localStorage?: Pick<Storage, "getItem" | "setItem">;
}

let current: Platform | undefined;

/**
 * A second call replaces the platform for later lookups; whoever kept the former object goes on
 * using that.
 */
export function installPlatform(platform: Platform): void {
  current = platform;
}

/**
 * Throws before installation, so it must not run while modules are still loading ahead of the
 * install call.
 */
export function getPlatform(): Platform {
  if (!current) throw new Error("No platform installed");
  return current;
}

/**
 * Unlike the getter above, this doesn't throw before installation: undefined then looks the same
 * as a module that the build lacks.
 */
export function nativeModule<Name extends keyof NativeModules>(name: Name): NativeModules[Name] | undefined {
  return current?.modules[name];
}
