import { crashReportUrl } from "./crash-report-url";
import { createEpsonPrinterModule } from "./epson-printer";
import { createEpsonTseModule } from "./epson-tse";
import { https } from "./https";
import { settingsFile } from "./settings-file";
import { shareImage } from "./share-image";
import { zplPrinter } from "./zpl-printer";

/** What the page can call, by the names of `NativeModules`. A module is one file, pinned to its contract there. */
export const hostModules = {
  Https: https,
  SettingsFile: settingsFile,
  ShareImage: shareImage,
  CrashReportUrl: crashReportUrl,
  EpsonTseModule: createEpsonTseModule(),
  EpsonBlePrinter: createEpsonPrinterModule(),
  ZplPrinterModule: zplPrinter,
};
