import { describe, expect, it } from "vitest";
import { englishCatalog, germanCatalog, type TranslationCatalog } from "./index";

/** Refusals that guard money and signatures, and what is wrong with a printer: on top of the 1211 texts that a language file is expected to hold. */
const ADDED_KEYS = [
  "tse.finalizeReceiptNotSigned",
  "tse.failures.wrongPin",
  "tse.failures.pinBlocked",
  "tse.failures.wrongSecretKey",
  "tse.semicolonError",
  "tse.refusedReceipts",
  "errors.diskFull",
  "tse.failures.pinNotRepeated",
  "tse.failures.selfTest",
  "tse.failures.secretLength",
  "tse.failures.clientNotRegistered",
  "common.loadMore",
  "receipt.restartTseWarning",
  "receipt.returnExceedsSold",
  "databaseReset.copyFirst",
  "databaseReset.copyFailed",
  "databaseReset.copyKept",
  "databaseReset.setUpAgain",
  "errors.paymentRunning",
  "checkout.databaseBeingExchanged",
  "checkout.alreadyPaidByCard",
  "checkout.cashMovementWithoutAmount",
  "checkout.cashMovementOnlyCash",
  "checkout.paymentRefunded",
  "checkout.readerOffline",
  "checkout.serviceUnreachable",
  "checkout.affiliateRequired",
  "checkout.amountDiffers",
  "paymentTerminal.surplus",
  "checkout.lookIntoSumUp",
  "checkout.paymentDeclined",
  "checkout.paymentUncertain",
  "checkout.endingCardPayment",
  "checkout.cardNotCharged",
  "checkout.pendingLeft",
  "checkout.leftPaid",
  "checkout.leftNotCharged",
  "sumup.iotThrownOff",
  "sumup.iotUnavailable",
  "sumup.readerHasPayment",
  "sumup.pairingStatus.",
  "printer.ipTaken",
  "tse.failures.busy",
  "printer.failures.",
  "email.failures.",
  "email.databaseTooLarge",
  "email.archiveLeftOut",
  "recon.minusMonthsPlural",
  "recon.minusYearsPlural",
  "recon.closedWithoutPreview",
  "recon.reportMailFailed",
  "recon.backupMailFailed",
  "recon.tseExportFailed",
  "recon.sendAgain",
  "recon.dismissFailure",
  "importExport.archiveN",
  "importExport.s3QueueIncomplete",
  "importExport.importForeign",
  "importExport.importNewerTitle",
  "importExport.importMissingReceipts",
  "importExport.importAnyway",
  "importExport.importedMailedCopy",
  "importExport.importDamaged",
  "importExport.importNewer",
  "importExport.importOwnSettings",
  "importExport.qrOwn",
  "importExport.qrWrongSetting",
  "importExport.qrCounterError",
  "importExport.qrTooLarge",
  "importExport.qrScanRefused",
  "importExport.s3Failures.",
  "common.hostError",
  "common.saved",
  "baseInfo.currencyError",
  "settings.unsaved",
  "sumup.apiKeyRefused",
  "sumup.merchantUnknown",
  "sumup.pairingCodeUnknown",
  "tse.pairErrors.refused",
  "sync.certificateRefused",
  "sync.pairAgain",
  "sync.unreachable",
  "sync.foreignAnswer",
  "syncStatus.unsent.",
  "common.showEntry",
  "common.hideEntry",
  "customer.assignTyped",
  "receipt.endCardPayment",
  "tse.disconnectConfirm",
  "pos.setUpTse",
];

function collectTexts(group: TranslationCatalog, prefix = ""): [key: string, text: string][] {
  return Object.entries(group).flatMap(([name, value]): [string, string][] =>
    typeof value === "string" ? [[prefix + name, value]] : collectTexts(value, `${prefix}${name}.`),
  );
}

function placeholdersByKey(catalog: TranslationCatalog): string[] {
  return collectTexts(catalog).map(([key, text]) => {
    const names = new Set(text.match(/\{\{\w+\}\}/g));
    return [key, ...[...names].sort()].join(" ");
  });
}

describe("built-in catalogs", () => {
  it("hold the same keys in the same order with the same placeholders", () => {
    expect(placeholdersByKey(germanCatalog)).toEqual(placeholdersByKey(englishCatalog));
  });

  it("are complete", () => {
    const texts = collectTexts(englishCatalog);
    expect(Object.keys(englishCatalog)).toHaveLength(34);
    expect(texts.filter(([key]) => !ADDED_KEYS.some((added) => key.startsWith(added)))).toHaveLength(1211);
    expect([...texts, ...collectTexts(germanCatalog)].filter(([, text]) => text.trim() === "")).toEqual([]);
  });
});
