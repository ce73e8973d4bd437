/*
 * Runs the till's payment and receipt logic without screens and obeys commands from the parent
 * process. The start options come as JSON in the first argument; after that, each message names a
 * command and is answered under the same id with a value or an error. Time stands still between
 * calls of liveUntil, so the parent has to keep calling it for anything that waits on a timer. A
 * new process on the same data folder takes up the receipt and payment that the last one left.
 */
import { createFileEngine } from "../../host/database/sqlite-engine";
import { https } from "../../host/modules/https";
import { createIotMqttModule } from "../../host/modules/iot-mqtt";
import { type Deployment, setDeployment } from "../../src/platform/deployment";
import { installPlatform } from "../../src/platform/platform";
import { SteppedClock } from "./stepped-clock";

/** A till without its looks, in a process of its own: it can be killed at any moment, like the real one. */
export interface TillStart {
  dataFolder: string;
  deployment: Partial<Deployment>;
  nowMs: number;
}

const SLOWEST_SIGNATURE_MS = 2_000;

async function start({ dataFolder, deployment, nowMs }: TillStart) {
  // Comes before the imports below, so that timers started while those modules load already follow
  // the stepped time.
  const clock = new SteppedClock(nowMs);
  installPlatform({
    sqlite: createFileEngine(dataFolder),
    https,
    modules: { IotMqtt: createIotMqttModule() },
  });
  setDeployment(deployment);
  // They read the database while they load.
  const payments = await import("../../src/payments/service");
  const { createReader, verifySumUpCredentials } = await import("../../src/payments/readers");
  const { PosState } = await import("../../src/pos/pos-state");
  const { CheckoutRuns } = await import("../../src/pos/checkout-runs");
  const { ReceiptActions } = await import("../../src/pos/receipt-actions");
  const { findPayingReceiptId } = await import("../../src/pos/payment-fields");
  const { listReceipts, loadOpenReceipt } = await import("../../src/sales/receipt-queries");
  const { registerSalesServices } = await import("../../src/sales/services");
  const { getDatabase } = await import("../../src/storage/database");
  const { saveSumUpSettings, setSumUpCardVariant, setSumUpReaderId } = await import("../../src/storage/settings/sumup");
  const { saveTseSettings } = await import("../../src/storage/settings/tse");

  // This is the stepped setTimeout, so a signature takes up to two seconds of the shared time, not
  // of the machine's.
  const sign = () => new Promise<void>((resolve) => setTimeout(resolve, Math.random() * SLOWEST_SIGNATURE_MS));
  registerSalesServices({
    startTseTransaction: async () => {},
    finishTseTransaction: sign,
    enqueueReceiptS3Backup: () => {},
    requestOrderSync: async () => {},
  });
  const state = new PosState();
  const runs = new CheckoutRuns(state);
  const receipts = new ReceiptActions(state, runs);
  // The order matters: the listener is there before the service starts, so that no payment settled
  // early is missed, and the open receipt is in the state before its card payment is resumed.
  payments.onLeftPaymentSettled(receipts.takeSettled);
  payments.startSumUpService();
  state.set({ activeReceipt: loadOpenReceipt() });
  runs.resumeCardPayment();

  return {
    liveUntil: (nowMs: number) => clock.advanceTo(nowMs),
    async connect(account: { merchantCode: string; apiKey: string; pairingCode: string; [field: string]: string }) {
      // No TSE is called with these: the services registered above answer for it.
      saveTseSettings({
        tseMode: "cloud",
        serverHost: "x",
        serverPort: "1",
        cashRegisterId: "KASSE-1",
        authToken: "x",
      });
      // Throws for a wrong account before that account is saved.
      await verifySumUpCredentials(account.merchantCode, account.apiKey);
      saveSumUpSettings(account);
      setSumUpCardVariant("solo");
      setSumUpReaderId((await createReader({ pairingCode: account.pairingCode, name: "Theke" })).id);
      // Restarted only now, when account, card variant and reader are all stored.
      payments.restartSumUpService();
      await payments.refreshSumUpStatus();
    },
    async ring(price: number) {
      await receipts.start();
      receipts.addCustomLine({ name: "Ware", price, qty: 1, rebatePct: 0, taxRate: 19 });
      // Undefined if no receipt could be started, which the caller takes as a failure.
      return state.get().activeReceipt?.id;
    },
    async payByCard() {
      // Answers at once while the payment goes on. The caller presents the card only after this
      // answer, so waiting for the payment here would hold up both.
      void runs.payByCard();
    },
    async smooth(action: string, amount?: number) {
      runs.smoothTotal(action, amount);
    },
    async close() {
      receipts.close();
    },
    async payCash(id: string, amount: number) {
      // Reopens only if another receipt, or none, is active.
      if (state.get().activeReceipt?.id !== id) receipts.reopen(id);
      await runs.payCash(amount);
    },
    async recheck(id: string) {
      if (state.get().activeReceipt?.id !== id) receipts.reopen(id);
      await runs.recheck();
    },
    async look() {
      const { activeReceipt, snackbar } = state.get();
      return { receipt: activeReceipt, isPaying: findPayingReceiptId(state.get()) !== undefined, message: snackbar };
    },
    async listReceipts() {
      return listReceipts({ limit: 10_000 }).map(({ id, status, total, paymentMethod }) => ({
        id,
        status,
        total,
        paymentMethod,
      }));
    },
    /** What the till tells the cashier to refund. */
    async listSurplusCharges() {
      return payments.getSumUpStatus().surplusCharges.map(({ receiptId, amountMinor }) => ({ receiptId, amountMinor }));
    },
    async listAttempts(receiptId: string) {
      return getDatabase().execute("SELECT * FROM sumup_transactions WHERE receipt_id = ?", [receiptId]).rows._array;
    },
  };
}

/**
 * Derived from the returned object, so that the parent's calls are checked against the real
 * commands.
 */
export type TillCommands = Awaited<ReturnType<typeof start>>;

/**
 * Commands may arrive while the modules still load. They wait for this one promise and run once
 * the till is ready.
 */
const commands = start(JSON.parse(process.argv[2]!));
process.on("message", async ({ id, name, args }: { id: number; name: keyof TillCommands; args: never[] }) => {
  try {
    const command = (await commands)[name] as (...args: never[]) => Promise<unknown>;
    process.send!({ id, value: await command(...args) });
  } catch (error) {
    // Sent as text, because an Error passed as JSON between processes would lose its message and
    // stack.
    process.send!({ id, error: String((error as Error).stack) });
  }
});
