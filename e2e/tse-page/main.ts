import "../database/page/main";
import { createDevicePlatform } from "../../src/platform/device/platform";
import { installPlatform } from "../../src/platform/platform";

/** The app's own functions, without its screens: they read the database while they load. */
async function loadTillTools() {
  const platform = await createDevicePlatform(() => {});
  if (!platform) throw new Error("Another page holds the till");
  installPlatform(platform);
  const { pairWithTseServer } = await import("../../src/tse/cloud/cloud-binding");
  const { buildTseQrString } = await import("../../src/tse/process-data");
  const service = await import("../../src/tse/service");
  const { checkoutCashActiveReceipt } = await import("../../src/sales/checkout");
  const { addCustomLineToReceipt } = await import("../../src/sales/line-operations");
  const { createOpenReceipt } = await import("../../src/sales/receipt-lifecycle");
  const { getReceipt, loadOpenReceipt } = await import("../../src/sales/receipt-queries");
  const { getSalesServices } = await import("../../src/sales/services");
  const { setSetting } = await import("../../src/storage/settings-store");
  const { saveTseSettings } = await import("../../src/storage/settings/tse");

  return {
    ...service,
    getReceipt,
    loadOpenReceipt,
    saveTseSettings,
    setSetting,
    async bindCloud(binding: Parameters<typeof pairWithTseServer>[0]) {
      saveTseSettings({ tseMode: "cloud", ...binding, ...(await pairWithTseServer(binding)) });
    },
    async open() {
      const values = { name: "Tee", price: 3.5, qty: 2, rebatePct: 0, taxRate: 7 };
      const receipt = addCustomLineToReceipt(createOpenReceipt(), values);
      await getSalesServices().startTseTransaction(receipt);
      return receipt.id;
    },
    /** Answers how long the customer waited. */
    async payCash(id: string) {
      const startedAt = performance.now();
      const ignore = () => {};
      const screen = { showMessage: ignore, showPayment: ignore, showPaid: ignore, showReceiptOnReader: ignore };
      await checkoutCashActiveReceipt({ screen, activeReceipt: getReceipt(id), amountGiven: 10 });
      return performance.now() - startedAt;
    },
    qrTextOf(id: string) {
      const { tseStart, tseFinish, tseContext } = getReceipt(id)!;
      const { clientId, processData, ...tssDetails } = tseContext!;
      return buildTseQrString({ clientId, processData, start: tseStart!, finish: tseFinish!, tssDetails });
    },
  };
}

declare global {
  var loadTill: () => Promise<void>;
  var till: Awaited<ReturnType<typeof loadTillTools>>;
}

globalThis.loadTill = async () => {
  globalThis.till = await loadTillTools();
};
