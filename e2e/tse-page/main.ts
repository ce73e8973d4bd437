/*
 * Gives a test the till's selling and TSE functions without any screen. `loadTill` installs the
 * device platform, imports the app's modules and puts the gathered functions on the global `till`,
 * which exists only once that promise has resolved. A test then opens a receipt, pays it in cash
 * and reads its QR text by the receipt's id. `sellDuring` joins these steps to sell while other
 * work is under way.
 */
import "../database/page/main";
import { createDevicePlatform } from "../../src/platform/device/platform";
import { installPlatform } from "../../src/platform/platform";

/** The app's own functions, without its screens: they read the database while they load. */
async function loadTillTools() {
  // Hence the dynamic imports below: a static import would run before the platform is installed.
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

  const open = async () => {
    // Two at 3.50 make 7.00 at 7 % tax, which the 10 given in `payCash` covers.
    const values = { name: "Tee", price: 3.5, qty: 2, rebatePct: 0, taxRate: 7 };
    const receipt = addCustomLineToReceipt(createOpenReceipt(), values);
    await getSalesServices().startTseTransaction(receipt);
    return receipt.id;
  };
  const payCash = async (id: string) => {
    const ignore = () => {};
    const screen = {
      showMessage: ignore,
      showFailure: ignore,
      showPayment: ignore,
      showPaid: ignore,
      showReceiptOnReader: ignore,
    };
    await checkoutCashActiveReceipt({ screen, activeReceipt: getReceipt(id), amountGiven: 10 });
  };

  return {
    ...service,
    getReceipt,
    loadOpenReceipt,
    saveTseSettings,
    setSetting,
    async bindCloud(binding: Parameters<typeof pairWithTseServer>[0]) {
      // Pairing is awaited before anything is saved, so a refused pairing leaves the settings as
      // they were. What it returns wins over a field of the same name in `binding`.
      saveTseSettings({ tseMode: "cloud", ...binding, ...(await pairWithTseServer(binding)) });
    },
    open,
    payCash,
    /** Sells one receipt after the other until the work is done, and tells how long the page stood still at most. */
    async sellDuring(work: Promise<unknown>) {
      let isWorking = true;
      let blockedMs = 0;
      const { port1, port2 } = new MessageChannel();
      const startMs = performance.now();
      let lastMs = startMs;
      // Each message sends the next, so the gap between two of them is the time for which other
      // work held the page's thread.
      port1.onmessage = () => {
        const nowMs = performance.now();
        blockedMs = Math.max(blockedMs, nowMs - lastMs);
        lastMs = nowMs;
        if (isWorking) port2.postMessage(null);
      };
      port2.postMessage(null);
      const ended = work.finally(() => {
        isWorking = false;
      });
      let sales = 0;
      for (; isWorking; sales++) {
        await payCash(await open());
        // The next sale starts after 500 ms, or at once when the work ends, which also ends the
        // loop. If the work fails, so does this call.
        await Promise.race([ended, new Promise((resolve) => setTimeout(resolve, 500))]);
      }
      return { seconds: (lastMs - startMs) / 1000, sales, blockedMs };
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
