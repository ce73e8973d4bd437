import { crashReportUrl } from "./crash-report-url";
import { createEpsonTseModule } from "./epson-tse";
import { https } from "./https";
import { settingsFile } from "./settings-file";
import { shareImage } from "./share-image";

/** What the page can call, by the names of `NativeModules`. A module is one file, pinned to its contract there. */
export const hostModules = {
  Https: https,
  SettingsFile: settingsFile,
  ShareImage: shareImage,
  CrashReportUrl: crashReportUrl,
  EpsonTseModule: createEpsonTseModule(),
};
