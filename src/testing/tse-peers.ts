/*
 * Binds the till to a simulated TSE, either a cloud server or a printer, and offers helpers that
 * open, sell and inspect receipts against it. Each binder starts a peer, installs a platform
 * through which the till reaches it and saves matching settings, then returns a handle that steers
 * the peer. Binding comes first: the receipt helpers take no handle and rely on the platform and
 * settings installed by then.
 */
import { createEpsonTseModule } from "../../host/modules/epson-tse";
import { https } from "../../host/modules/https";
import { createServerIdentity } from "../../peers/certificates";
import { type CloudTseMishap, startCloudTse } from "../../peers/cloud-tse";
import { startPrinterTse } from "../../peers/printer-tse";
import { createPrinterUnit } from "../../peers/tse/printer-unit";
import type { SigningUnit } from "../../peers/tse/signing-unit";
import { setDeployment } from "../platform/deployment";
import { getPlatform, installPlatform } from "../platform/platform";
import { getReceipt } from "../sales/receipt-queries";
import { openReceiptWith, payCash } from "../sales/testing";
import type { Receipt } from "../sales/types";
import { saveTseSettings } from "../storage/settings/tse";
import { PRINTER_KEYS, setSetting } from "../storage/settings-store";
import { pairWithTseServer } from "../tse/cloud/cloud-binding";
import { buildTseQrString } from "../tse/process-data";
import { finishReceiptTseTransaction, startReceiptTseTransaction } from "../tse/receipt-signing";

const CLIENT_ID = "KASSE-1";

/** A simulated TSE to which the till is bound, reached through the real modules of the device host. */
export interface BoundTse {
  /**
   * The same object across a restart, since the new peer is started with the unit of the old one.
   */
  signing: SigningUnit;
  /** Also those that it hasn't answered. */
  countRequests(): number;
  setDelay(delayMs: number): void;
  /** Lets its answers wait, until the answer is called. */
  hold(): () => void;
  setMishap(mishap: CloudTseMishap): void;
  restart(): Promise<void>;
  close(): Promise<void>;
}

export async function bindCloudTse(): Promise<BoundTse> {
  const identity = await createServerIdentity();
  // Reassigned by restart. The handle's functions read this variable at each call, so they reach
  // the peer of the moment.
  let peer = await startCloudTse({ identity });
  const { port, hostname } = new URL(peer.url);
  // The empty object drops modules of an earlier binding, such as the EpsonTseModule that
  // bindPrinterTse installs.
  installPlatform({ ...getPlatform(), https, modules: {} });
  setDeployment({ tseCaCertificate: identity.caCertificate });
  // These values must be in place before pairing, and the settings can be saved only after it,
  // because pairing yields the authToken.
  const binding = { serverHost: hostname, serverPort: port, bindPin: peer.bindPin, cashRegisterId: CLIENT_ID };
  const { authToken } = await pairWithTseServer(binding);
  saveTseSettings({ tseMode: "cloud", ...binding, authToken });
  return {
    signing: peer.unit,
    countRequests: () => peer.requests.length,
    setDelay: (delayMs) => peer.setFaults({ delayMs }),
    hold: () => peer.hold(),
    setMishap: (mishap) => peer.setMishap(mishap),
    async restart() {
      await peer.close();
      // Identity and port stay as they were, because the deployment holds this CA certificate and
      // the saved settings this port. The old peer is closed first to free the port.
      peer = await startCloudTse({ identity, unit: peer.unit, port: Number(port) });
    },
    close: () => peer.close(),
  };
}

export async function bindPrinterTse(): Promise<BoundTse> {
  const pins = { puk: "123456", adminPin: "11111", timeAdminPin: "22222" };
  // No pairing here: the unit gets the same PINs and client that the settings below hold.
  const unit = createPrinterUnit({ ...pins, clients: [CLIENT_ID] });
  let peer = await startPrinterTse({ unit });
  const { port } = peer;
  const module = createEpsonTseModule();
  installPlatform({ ...getPlatform(), modules: { EpsonTseModule: module } });
  setSetting(PRINTER_KEYS.ip, peer.host);
  saveTseSettings({
    tseMode: "epson",
    cashRegisterId: CLIENT_ID,
    epsonPort: String(port),
    epsonPuk: pins.puk,
    epsonAdminPin: pins.adminPin,
    epsonTimeAdminPin: pins.timeAdminPin,
    epsonEnabled: true,
  });
  return {
    signing: unit.signing,
    countRequests: () => peer.calls.length,
    setDelay: (delayMs) => peer.setDelay(delayMs),
    hold: () => peer.hold(),
    setMishap: (mishap) => peer.setMishap(mishap),
    async restart() {
      await peer.close();
      peer = await startPrinterTse({ unit, port });
    },
    async close() {
      // The session is closed while the printer can still answer; restart leaves it open, so the
      // module meets the break itself.
      await module.closeSession(peer.host, port);
      await peer.close();
    },
  };
}

/** Opens a receipt whose TSE transaction has started. */
export async function openSignableReceipt(price = 10): Promise<Receipt> {
  const receipt = openReceiptWith({ price });
  await startReceiptTseTransaction(receipt);
  return receipt;
}

/** As the checkout does it: signed if possible, paid in any case. */
export async function sell(receipt: Receipt): Promise<Receipt> {
  // A failed signature is swallowed here and the receipt is paid unsigned. A test that needs the
  // signature has to check for it, for instance with qrTextOf, which throws without one.
  await finishReceiptTseTransaction(receipt, "cash").catch(() => {});
  return payCash(receipt);
}

export function qrTextOf(id: string): string {
  // An unknown id gives an empty object and so ends in the same error as an unsigned receipt.
  const { tseStart, tseFinish, tseContext } = getReceipt(id) ?? {};
  if (!tseStart || !tseFinish || !tseContext) throw new Error(`Receipt ${id} is not signed`);
  const { clientId, processData, ...tssDetails } = tseContext;
  return buildTseQrString({ clientId, processData, start: tseStart, finish: tseFinish, tssDetails });
}

export function countFinishes({ log }: SigningUnit): number {
  return log.filter((entry) => entry.operation === "FinishTransaction").length;
}
