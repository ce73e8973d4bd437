/*
 * Opens four dialogs of the app bar one after another and changes the printer, the sync server's
 * connection and the TSE behind them, to see each dialog follow. The printer and the sync server
 * run as local peers whose ports or address the shop is given at its start. Everything happens on
 * one page, so a dialog is closed before the next is opened.
 */
import { afterAll, expect, test } from "vitest";
import { startReceiptPrinter } from "../peers/receipt-printer";
import { startSyncServer } from "../peers/sync-server";
import { findAccessibilityFaults } from "./harness/axe";
import { startShop } from "./harness/shop";

const closing: (() => Promise<unknown>)[] = [];
afterAll(async () => {
  // What started last is closed first: the shop goes before the servers it talks to.
  for (const close of closing.reverse()) await close();
});

test("the dialogs of the app bar follow their devices and services", async () => {
  const printer = await startReceiptPrinter();
  const syncServer = await startSyncServer();
  // Noted before the shop starts, so both peers are closed even if that start fails.
  closing.push(printer.close, syncServer.close);
  const { rawPort: printerRawPort, webPort: printerHttpPort, securePort: printerHttpsPort } = printer;
  const shop = await startShop({ syncServer, deployment: { printerRawPort, printerHttpPort, printerHttpsPort } });
  closing.push(shop.close);
  const { page, pageErrors } = shop.till;
  const open = async (action: string) => {
    await page.getByTestId(action).click();
    return page.getByTestId(`dialog-${action}`);
  };
  const close = (dialog: Awaited<ReturnType<typeof open>>) => dialog.getByText("Schließen").click();

  const printing = await open("pos-printer");
  await printing.getByText("Online").first().waitFor();
  expect(await findAccessibilityFaults(page)).toEqual([]);
  await page.getByTestId("printer-status-pulseDrawer").click();
  await printing.getByText("Offen").waitFor();
  // Nobody presses refresh here: the open dialog must pick up the change by itself.
  printer.unit.change({ isCoverOpen: true });
  await printing.getByText("Deckel offen").waitFor();
  await printer.close();
  await page.getByTestId("printer-status-refresh").click();
  // With the printer gone, its last known state mustn't linger on the dialog.
  await printing.getByText("Deckel offen").waitFor({ state: "detached" });
  await close(printing);

  const sync = await open("pos-sync-status");
  await sync.getByText("Live-Stream: verbunden").waitFor();
  await page.getByTestId("sync-status-enabled").click();
  await sync.getByText("Live-Stream: getrennt").waitFor();
  // Switching the sync off ends the live stream and also bars syncing by hand.
  expect(await page.getByTestId("sync-status-now").isDisabled()).toBe(true);
  await close(sync);

  const tse = await open("pos-tse-status");
  await tse.getByText("Cloud-TSE").waitFor();
  // The dialog has already shown a working TSE, so the alert can only come from the refresh that
  // follows.
  await shop.tse.close();
  await page.getByTestId("tse-status-refresh").click();
  await tse.getByRole("alert").waitFor();
  await close(tse);
  await open("pos-payment-terminal");
  await page.getByText("SumUp unter Einstellungen → SumUp einrichten.").waitFor();
  expect(pageErrors).toEqual([]);
});
