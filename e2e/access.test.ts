import { spawn } from "node:child_process";
import { once } from "node:events";
import { chmodSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { delimiter, join } from "node:path";
import { createInterface } from "node:readline";
import { fileURLToPath } from "node:url";
import type { Page } from "playwright-core";
import { afterEach, expect, test } from "vitest";
import { startPeer } from "../peers/peer";
import { screenshot } from "./harness/screenshot";
import { startTill, type Till } from "./harness/till";

const tills: Till[] = [];
const start = async (options = {}) => {
  const till = await startTill(options);
  tills.push(till);
  return till;
};
afterEach(async () => {
  for (const till of tills.splice(0)) await till.close();
});

const seeTill = (page: Page) => page.getByTestId("pos-settings").waitFor();
const seeNotice = (page: Page, title: string) => page.getByRole("heading", { name: title }).waitFor();
const WRONG_ADDRESS = "Diese Adresse öffnet die Kasse nicht";

test("a browser that was let in stays so, whatever key a foreign link names", async () => {
  const { page, context, address } = await start();
  await seeTill(page);
  const { origin } = new URL(address);
  expect(page.url()).toBe(`${origin}/`);

  const second = await context.newPage();
  for (const link of ["/?login=wrong", "/?login=%20%00", "/", "/?login="]) {
    await second.goto(origin + link);
    await seeNotice(second, "Kasse bereits geöffnet");
  }
  await page.reload();
  await seeTill(page);
  await page.goto(address);
  await seeTill(page);
});

test("a key that arrives while another tab holds the till is kept for later", async () => {
  const { page, context, address } = await start();
  await seeTill(page);
  await page.evaluate(() => localStorage.clear());
  const second = await context.newPage();
  await second.goto(address);
  await seeNotice(second, "Kasse bereits geöffnet");
  await page.close();
  await second.getByRole("button", { name: "Erneut versuchen" }).click();
  await seeTill(second);
});

test("a page without the key says which address to open, and other ports of the device learn nothing", async () => {
  const { page, context, address } = await start();
  await seeTill(page);
  const neighbour = await startPeer({ name: "neighbour", answer: () => ({ body: "<p>hello" }) });
  await page.goto(neighbour.url);
  const { headers } = neighbour.requests[0]!;
  expect(headers).not.toHaveProperty("cookie");
  expect(headers).not.toHaveProperty("referer");
  await neighbour.close();

  const stranger = await context.browser()!.newContext({ locale: "de-DE" });
  const { origin } = new URL(address);
  for (const link of ["/", "/?login=wrong"]) {
    const other = await stranger.newPage();
    await other.goto(origin + link);
    await seeNotice(other, WRONG_ADDRESS);
    expect(await other.getByRole("alert").innerText()).toContain(`${origin}/?login=`);
    await screenshot(other, "start-without-key");
  }
  await stranger.close();
});

test("the till's window opens by a file that only its user can read, and ends the till when it closes", async () => {
  const folder = mkdtempSync(join(tmpdir(), "kolvani-"));
  // Stands for a Chromium that hands the window on to one that runs already.
  const program = join(folder, "chromium");
  writeFileSync(program, `#!/bin/sh\nprintf '%s\\n' "$@" > '${folder}/arguments'\n`);
  chmodSync(program, 0o700);
  const { context } = await start();
  const host = spawn(process.execPath, ["build/host/main.js", "--port", "0", "--data", folder], {
    stdio: ["ignore", "pipe", "inherit"],
    env: { ...process.env, PATH: folder + delimiter + process.env.PATH, DISPLAY: ":none" },
  });
  const ended = once(host, "exit");
  try {
    const [line] = await once(createInterface(host.stdout), "line");
    const key = /login=(\S+)/.exec(line)![1]!;
    await expect.poll(() => readFileSync(join(folder, "arguments"), { encoding: "utf8", flag: "a+" })).toContain("\n");
    const given = readFileSync(join(folder, "arguments"), "utf8");
    expect(given).not.toContain(key);
    const startFile = /^--app=(.*)$/m.exec(given)![1]!;
    expect(statSync(fileURLToPath(startFile)).mode & 0o777).toBe(0o600);

    // The other till's key, in the same browser, belongs to another port.
    const page = await context.newPage();
    await page.goto(startFile);
    await seeTill(page);
    await page.reload();
    await seeTill(page);
    await page.close();
    expect(await ended).toEqual([0, null]);
  } finally {
    host.kill();
    await ended;
    rmSync(folder, { recursive: true });
  }
});
