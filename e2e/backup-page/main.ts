/*
 * Gives the page a till without screens, to be driven from outside through two globals. Calling
 * loadBackupTill opens the device platform, installs it, loads the sales and backup modules and
 * leaves the finished tools in backupTill. So its promise has to be awaited before backupTill is
 * used.
 */
import "../database/page/main";
import { createDevicePlatform } from "../../src/platform/device/platform";
import { installPlatform } from "../../src/platform/platform";

/** Sales with their backups, without screens and without a TSE. */
async function loadTillTools() {
  const platform = await createDevicePlatform(() => {});
  if (!platform) throw new Error("Another page holds the till");
  installPlatform(platform);
  // Loaded here and not at the top, because static imports would be evaluated before the platform
  // is installed.
  const backup = await import("../../src/backup/service");
  const { addCustomLineToReceipt, receiptWriteArgs } = await import("../../src/sales/line-operations");
  const { completeCashReceipt, createOpenReceipt } = await import("../../src/sales/receipt-lifecycle");
  const { saveS3BackupSettings } = await import("../../src/storage/settings/s3-backup");
  const { setSetting, TSE_KEYS } = await import("../../src/storage/settings-store");
  // Settings alone make a TSE; nothing here calls it.
  for (const key of [TSE_KEYS.serverHost, TSE_KEYS.serverPort, TSE_KEYS.cashRegisterId, TSE_KEYS.authToken]) {
    setSetting(key, "1");
  }

  return {
    ...backup,
    saveS3BackupSettings,
    sell() {
      const values = { name: "Kräutertee", price: 3.5, qty: 2, rebatePct: 0, taxRate: 7 };
      let receipt = createOpenReceipt();
      for (let line = 0; line < 4; line++) receipt = addCustomLineToReceipt(receipt, values);
      // Four lines of 2 × 3.50 come to 28.00, so 50 in cash covers the receipt.
      return completeCashReceipt({ ...receiptWriteArgs(receipt), cashGiven: 50 });
    },
  };
}

declare global {
  var loadBackupTill: () => Promise<void>;
  var backupTill: Awaited<ReturnType<typeof loadTillTools>>;
}

globalThis.loadBackupTill = async () => {
  globalThis.backupTill = await loadTillTools();
};
