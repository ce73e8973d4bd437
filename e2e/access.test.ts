/*
 * Checks in a real browser who gets into the till: tabs with and without the key, other ports of
 * the device, a stranger that takes over the port after a crash, and the window that the host
 * opens itself. Most of the checks are waits for a heading or for the till's settings, which fail
 * by running out of time. The last test starts the built host as a process, with a shell script in
 * place of Chromium that records its arguments.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { delimiter, join } from "node:path";
import { createInterface } from "node:readline";
import { fileURLToPath } from "node:url";
import type { Page } from "playwright-core";
import { afterEach, expect, test } from "vitest";
import { screenshot } from "./harness/screenshot";
import { startTill, type Till } from "./harness/till";

const tills: Till[] = [];
/**
 * Each till is noted as soon as it runs, so `afterEach` closes it even if the test fails.
 * `splice(0)` empties the list for the next test.
 */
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
  // The key has left the address bar by the time the till is shown.
  expect(page.url()).toBe(`${origin}/`);

  const second = await context.newPage();
  // A wrong key, an encoded space with a null character, no key and an empty one. The notice about
  // the open till shows that the browser was recognised; a stranger would be told that the address
  // is wrong.
  for (const link of ["/?login=wrong", "/?login=%20%00", "/", "/?login="]) {
    await second.goto(origin + link);
    await seeNotice(second, "Kasse bereits geöffnet");
  }
  await page.reload();
  await seeTill(page);
  // The full address still works for a browser that is already in.
  await page.goto(address);
  await seeTill(page);
});

test("a key that arrives while another tab holds the till is kept for later", async () => {
  const { page, context, address } = await start();
  await seeTill(page);
  // Takes away what the first tab has stored, which leaves the key in the second tab's address as
  // the way in.
  await page.evaluate(() => localStorage.clear());
  const second = await context.newPage();
  await second.goto(address);
  await seeNotice(second, "Kasse bereits geöffnet");
  // Frees the till. The button is pressed without opening the address again, so the second tab
  // must have kept its key.
  await page.close();
  await second.getByRole("button", { name: "Erneut versuchen" }).click();
  await seeTill(second);
});

test("a page without the key says which address to open, and other ports of the device learn nothing", async () => {
  const { page, context, address } = await start();
  await seeTill(page);
  const { origin, hostname } = new URL(address);
  // Sends back the request's headers. Browsers don't separate cookies by port, so a cookie set by
  // the till would show up here.
  const neighbour = createServer((request, response) => response.end(JSON.stringify(request.headers)));
  await once(neighbour.listen(0, hostname), "listening");
  await page.goto(`http://${hostname}:${(neighbour.address() as AddressInfo).port}`);
  const headers = JSON.parse(await page.locator("body").innerText());
  expect(headers).not.toHaveProperty("cookie");
  expect(headers).not.toHaveProperty("referer");
  neighbour.close();

  // A new context shares no storage or cookies with the first and counts as a browser that was
  // never let in.
  const stranger = await context.browser()!.newContext({ locale: "de-DE" });
  for (const link of ["/", "/?login=wrong"]) {
    const other = await stranger.newPage();
    await other.goto(origin + link);
    await seeNotice(other, WRONG_ADDRESS);
    expect(await other.getByRole("alert").innerText()).toContain(`${origin}/?login=`);
    await screenshot(other, "start-without-key");
  }
  await stranger.close();
});

test("whoever takes the port after a crash learns nothing of the next start", async () => {
  const { page, context, address, host, dataFolder } = await start();
  await seeTill(page);
  const { hostname, port, origin } = new URL(address);
  // Collected while the till still runs, for the stranger to answer later under the same
  // addresses.
  const scripts = await page.evaluate(() => performance.getEntriesByType("resource").map(({ name }) => name));
  // Leaves the host no chance to clean up, as in a crash.
  host!.kill("SIGKILL");
  await seeNotice(page, "Die Verbindung zu Kolvani ist abgebrochen");
  expect(await page.getByRole("button").count()).toBe(0);

  // Notes what other tabs of the same origin write to their local storage.
  const spy = `globalThis.seen = []; addEventListener("storage", ({ newValue }) => seen.push(newValue));`;
  const stranger = createServer(({ url = "" }, response) => {
    const type = url.endsWith(".js") ? "text/javascript" : "text/html";
    // Lets the browser keep the stranger's answers for a year without asking again.
    response.writeHead(200, { "Content-Type": type, "Cache-Control": "max-age=31536000, immutable" });
    response.end(type === "text/html" ? `<script>${spy}</script>` : spy);
  });
  await once(stranger.listen(Number(port), hostname), "listening");
  // The till's own page may have filled the cache before.
  await page.reload();
  // `reload` passes over the cache when reading but stores the answer, so the stranger's script
  // takes the place of the till's.
  await page.evaluate((urls) => Promise.all(urls.map((url) => fetch(url, { cache: "reload" }))), scripts);
  // Connections that are kept alive would hold up `close`.
  stranger.closeAllConnections();
  await new Promise((resolve) => stranger.close(resolve));

  const next = await start({ dataFolder });
  // The same data folder but another origin: neither the filled cache nor the old tab's storage
  // events reach it.
  expect(new URL(next.address).origin).not.toBe(origin);
  // Makes room for a tab in the first browser, whose cache the stranger has filled.
  await next.page.close();
  const window = await context.newPage();
  await window.goto(next.address);
  await seeTill(window);
  // `typeof` gives "undefined" without throwing when the stranger's script has not run in this
  // page.
  expect(await window.evaluate("typeof seen")).toBe("undefined");
  // The old tab still shows the stranger's page and has seen nothing of the new start.
  expect(await page.evaluate("seen")).toEqual([]);
});

test("the till's window opens by a file that only its user can read, and ends the till when it closes", async () => {
  const folder = mkdtempSync(join(tmpdir(), "kolvani-"));
  // Stands for a Chromium that hands the window on to one that runs already, and whose lock names a living process.
  const program = join(folder, "chromium");
  const lock = join(folder, "browser", "SingletonLock");
  writeFileSync(
    program,
    `#!/bin/sh\nln -sf pc-${process.pid} '${lock}'\nprintf '%s\\n' "$@" > '${folder}/arguments'\n`,
  );
  chmodSync(program, 0o700);
  const profile = join(folder, "browser", "Default");
  mkdirSync(join(profile, "Cache"), { recursive: true });
  // Builds the settings for the old and for the new address alike. The value of `by` begins like
  // the old address and must come through unchanged.
  const describeSettings = (hostname: string, port: string) =>
    JSON.stringify({ zoom: { [hostname]: 0.5 }, camera: { [`http://${hostname}:${port},*`]: 1 }, by: "127.0.6533.88" });
  writeFileSync(join(profile, "Preferences"), describeSettings("127.0.0.1", "4780"));
  const { context } = await start();
  // The folder comes first in PATH, so a search for `chromium` finds the script.
  const startHost = (...options: string[]) =>
    spawn(process.execPath, ["build/host/main.js", "--data", folder, ...options], {
      stdio: ["ignore", "pipe", "inherit"],
      env: { ...process.env, PATH: folder + delimiter + process.env.PATH, DISPLAY: ":none" },
    });
  const host = startHost();
  // Listens from the start, as an exit before the first `once` would otherwise be missed.
  const ended = once(host, "exit");
  try {
    const [line] = await once(createInterface(host.stdout), "line");
    const key = /login=(\S+)/.exec(line)![1]!;
    // The flag `a+` creates the file if the script has not written it yet, so an early look reads
    // empty text instead of failing.
    await expect.poll(() => readFileSync(join(folder, "arguments"), { encoding: "utf8", flag: "a+" })).toContain("\n");
    const given = readFileSync(join(folder, "arguments"), "utf8");
    // Other users of the device can read a process's arguments, so the key may stand only in the
    // file that they name.
    expect(given).not.toContain(key);
    const startFile = /^--app=(.*)$/m.exec(given)![1]!;
    // The mask drops the file type and leaves the permissions: read and write for the owner,
    // nothing for others.
    expect(statSync(fileURLToPath(startFile)).mode & 0o777).toBe(0o600);
    // What Chromium keeps for former addresses goes, and the user's settings for the till move on.
    const { hostname, port } = new URL(/http:\S+/.exec(line)![0]);
    // `Cache` is gone and `Preferences` remains.
    expect(readdirSync(profile)).toEqual(["Preferences"]);
    expect(readFileSync(join(profile, "Preferences"), "utf8")).toBe(describeSettings(hostname, port));

    // Meanwhile, the page stays away for longer than a closed one would. These starts have nothing to show.
    rmSync(join(folder, "arguments"));
    // Both end with code 1 while the first host runs, and neither calls the browser.
    for (const option of ["--no-open", "--forget-pin"]) {
      expect(await once(startHost(option), "exit")).toEqual([1, null]);
    }
    expect(existsSync(join(folder, "arguments"))).toBe(false);

    // The other till's key, in the same browser, belongs to another address.
    const page = await context.newPage();
    await page.goto(startFile);
    await seeTill(page);
    await page.reload();
    await seeTill(page);
    // Its window may be gone while the till runs on.
    expect(await once(startHost(), "exit")).toEqual([0, null]);
    // The second start hands over the same start file, which must still hold the running till's
    // key.
    expect(readFileSync(join(folder, "arguments"), "utf8")).toBe(given);
    expect(readFileSync(fileURLToPath(startFile), "utf8")).toContain(key);

    // The lock names this test's own process, which lives on. With the lock and the page gone, the
    // host ends by itself with code 0.
    rmSync(lock);
    await page.close();
    expect(await ended).toEqual([0, null]);
  } finally {
    // Changes nothing if the host has ended; after a failed check it stops it, before the folder
    // is removed.
    host.kill();
    await ended;
    rmSync(folder, { recursive: true });
  }
});
