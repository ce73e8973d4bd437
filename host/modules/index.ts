import { crashReportUrl } from "./crash-report-url";
import { createDatabaseBackup } from "./database-backup";
import { createEpsonPrinterModule } from "./epson-printer";
import { createEpsonTseModule } from "./epson-tse";
import { TseSessions } from "./epson-tse-sessions";
import { https } from "./https";
import { createIotMqttModule } from "./iot-mqtt";
import { settingsFile } from "./settings-file";
import { shareImage } from "./share-image";
import { smtpMail } from "./smtp-mail";
import { createStoredUpload } from "./stored-upload";
import { zplPrinter } from "./zpl-printer";

/** Noted in the till's data folder and closed with the host. */
export const tseSessions = new TseSessions();

/** What the page can call, by the names of `NativeModules`. A module is one file, pinned to its contract there. */
export function createHostModules(dataFolder: string) {
  tseSessions.keepIn(dataFolder);
  return {
    Https: https,
    SettingsFile: settingsFile,
    ShareImage: shareImage,
    SmtpMail: smtpMail,
    CrashReportUrl: crashReportUrl,
    EpsonTseModule: createEpsonTseModule({ sessions: tseSessions }),
    EpsonBlePrinter: createEpsonPrinterModule(),
    ZplPrinterModule: zplPrinter,
    IotMqtt: createIotMqttModule(),
    StoredUpload: createStoredUpload(dataFolder),
    DatabaseBackup: createDatabaseBackup(dataFolder),
  };
}
