/*
 * Runs card payments through checkoutReceipt with the Lite/Air variant and a fake native module,
 * and checks what is left behind: the stored attempt and the state of the receipt. The platform is
 * shared by all tests, so the usual one is kept at load time and put back after each test.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { setDeployment } from "../../platform/deployment";
import { getPlatform, installPlatform } from "../../platform/platform";
import type { SumUpMerchantModule } from "../../platform/sumup-merchant";
import { getReceipt } from "../../sales/receipt-queries";
import { openReceiptWith, resetTill } from "../../sales/testing";
import { setSumUpCardVariant } from "../../storage/settings/sumup";
import { checkoutReceipt } from "../service";
import { getSumUpTransactionForReceipt } from "../transaction-store";

const usual = getPlatform();

/**
 * The defaults describe a module that is logged in and ready, so a test only has to supply the
 * answer it is about.
 */
function installModule(module: Partial<SumUpMerchantModule>): void {
  const SumUpMerchant = {
    login: async () => ({ resultCode: 1 }),
    isLoggedIn: async () => true,
    prepareForCheckout: async () => {},
    ...module,
  } as SumUpMerchantModule;
  installPlatform({ ...usual, modules: { SumUpMerchant } });
}

beforeEach(() => {
  vi.spyOn(console, "log").mockImplementation(() => {});
  resetTill();
  setSumUpCardVariant("lite");
  setDeployment({ sumUpAffiliateKey: "sup_afk_1" });
});
afterEach(() => {
  vi.restoreAllMocks();
  installPlatform(usual);
});

// Each row gives the module's answer, then the status of the attempt, that of the receipt and,
// where the payment must reject, the message. "canceled" with one l still has to end as
// "cancelled", and an answer without a status counts as failed.
test.each<
  [answer: string, checkout: SumUpMerchantModule["checkout"], attempt: string, receipt: string, message?: string]
>([
  ["PAID", async () => ({ status: "PAID", transactionCode: "T1" }), "successful", "paid"],
  ["cancelled", async () => ({ status: "canceled" }), "cancelled", "open", "Lite/Air-Zahlung abgebrochen"],
  ["failed", async () => ({ status: "FAILED", message: "Karte gesperrt" }), "failed", "open", "Karte gesperrt"],
  ["no status", async () => ({}), "failed", "open", "Lite/Air-Zahlung fehlgeschlagen"],
  ["an error", () => Promise.reject(new Error("Bluetooth aus")), "failed", "open", "Bluetooth aus"],
])("the module's answer is the outcome: %s", async (_answer, checkout, attempt, status, message) => {
  installModule({ checkout });
  const { id } = openReceiptWith({ price: 12.5 });
  const payment = checkoutReceipt(getReceipt(id)!);
  if (message) await expect(payment).rejects.toThrow(message);
  else await expect(payment).resolves.toMatchObject({ status: "SUCCESSFUL" });
  expect([getSumUpTransactionForReceipt(id)?.status, getReceipt(id)?.status]).toEqual([attempt, status]);
});

// No module is installed here, so the payment ends before an attempt is begun, hence the null.
test("without the module, the cashier is told and nothing is stored", async () => {
  const { id } = openReceiptWith({});
  await expect(checkoutReceipt(getReceipt(id)!)).rejects.toThrow("Das native Lite/Air-Modul ist nicht verfügbar");
  expect([getSumUpTransactionForReceipt(id), getReceipt(id)?.status]).toEqual([null, "open"]);
});
