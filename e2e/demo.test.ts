/*
 * Starts the demo script as a process of its own, reads the addresses it prints, and pairs two
 * card readers through the till's page with codes taken from the services' page. The process and
 * its data folder live as long as the test file does.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { chromium, type Page } from "playwright-core";
import { afterAll, beforeAll, expect, inject, test } from "vitest";

let folder: string;
let demo: ChildProcess;

beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), "kolvani-demo-"));
  const options = ["--data", folder, "--no-open"];
  demo = spawn(process.execPath, ["scripts/demo.js", ...options], { stdio: ["ignore", "pipe", "inherit"] });
});
afterAll(async () => {
  // A null exit code means it still runs. Its end is awaited so that it no longer writes to the
  // folder when that is removed.
  if (demo.exitCode === null) {
    demo.kill();
    await once(demo, "exit");
  }
  rmSync(folder, { recursive: true, force: true });
});

async function readAddresses(): Promise<string[]> {
  const addresses: string[] = [];
  for await (const line of createInterface(demo.stdout!)) {
    // Takes an address only from the end of a line; a line without one adds nothing.
    addresses.push(...(/http:\S+$/.exec(line) ?? []));
    // The demo keeps running and its output stays open, so without this break the loop would wait
    // forever.
    if (line.startsWith("Kolvani läuft")) break;
  }
  return addresses;
}

const readField = (page: Page, label: string) => page.getByLabel(label, { exact: true }).inputValue();

test("the demo starts, and its page shows a new pairing code whenever one is needed", async () => {
  // Relies on the order of printing: the services' address comes first, the till's second.
  const [services, till] = await readAddresses();
  const browser = await chromium.connect(inject("browserEndpoint"));
  const context = await browser.newContext({ locale: "de-DE" });
  const [access, page] = [await context.newPage(), await context.newPage()];
  await page.goto(till!);
  await page.getByTestId("pos-settings").click();
  await page.getByTestId("settings-section-sumup").click();
  // The form must take what the demo stored.
  await page.getByTestId("sumup-disconnect").click();
  await page.getByTestId("sumup-save").click();
  for (const name of ["Theke 2", "Theke 3"]) {
    // Loaded again for each reader, because the code shown before was used up by the previous
    // pairing.
    await access.goto(services!);
    expect(await readField(access, "TSE-Server-Host")).toBe("127.0.0.1");
    await page.getByTestId("sumup-pairingCode").fill(await readField(access, "Kopplungscode"));
    await page.getByTestId("sumup-readerName").fill(name);
    await page.getByTestId("sumup-add-reader").click();
    await page.getByText(name, { exact: true }).waitFor();
  }
  await browser.close();
});
