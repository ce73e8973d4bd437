/*
 * Checks how the till starts in both builds, and what the user reads when it can't: a second tab,
 * a faulty deployment file, refused storage or a lost host. Further tests switch on the statement
 * log, follow an uncaught error to the crash collector and try to reach the till from a foreign
 * page. Tests call start, which keeps the till in a shared variable for afterEach to close. The
 * storage test is the exception: it launches a browser with its own profile and clears it away
 * itself.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { chromium } from "playwright-core";
import { afterEach, describe, expect, inject, test } from "vitest";
import { findFault, startCrashCollector } from "../peers/crash-collector";
import { BROWSER } from "./harness/browser";
import { screenshot } from "./harness/screenshot";
import { type Build, startTill, type Till, type TillOptions } from "./harness/till";

let till: Till;
const start = async (options: TillOptions) => {
  till = await startTill(options);
  return till;
};
afterEach(() => till?.close());

describe.each<Build>(["device", "browser"])("%s build", (build) => {
  test("shows the till, survives a reload, and tells a second tab that it is open already", async () => {
    const { page, openPage, pageErrors } = await start({ build });
    await page.getByTestId("pos-settings").waitFor();
    await page.reload();
    await page.getByTestId("pos-settings").waitFor();

    await screenshot(page, `start-${build}`);

    const second = await openPage();
    const notice = second.getByRole("alert");
    await notice.getByRole("heading", { name: "Kasse bereits geöffnet" }).waitFor();
    expect(await notice.innerText()).toContain("Kolvani ist bereits in einem anderen Browser-Tab");
    await screenshot(second, `locked-${build}`);

    // The till is held by one page at a time, so the retry in the second tab can succeed only
    // after the first is gone.
    await page.close();
    await notice.getByRole("button", { name: "Erneut versuchen" }).click();
    await second.getByTestId("pos-settings").waitFor();
    expect(pageErrors).toEqual([]);
  });
});

test("a start that fails shows its cause and a retry", async () => {
  // The cast gets a number past the types, and the start must fail on it with a message that names
  // the field.
  const { page } = await start({ build: "browser", deployment: { websiteUrl: 5 } as never });
  await page.getByRole("heading", { name: "Kolvani konnte nicht starten" }).waitFor();
  expect(await page.getByRole("alert").innerText()).toContain('"websiteUrl"');
  // The faulty file came from a route in the browser. Without that route the request reaches the
  // served file, and the retry succeeds.
  await till.context.unroute("**/deployment.json");
  await page.getByRole("button", { name: "Erneut versuchen" }).click();
  await page.getByTestId("pos-settings").waitFor();
});

test("a browser that refuses storage is asked for it", async () => {
  const profile = mkdtempSync(join(tmpdir(), "kolvani-profile-"));
  mkdirSync(join(profile, "Default"));
  // Chromium reads its preferences when it opens a profile, so the file must be there before the
  // launch. The value 2 blocks cookies and, with them, the page's storage.
  const settings = { profile: { default_content_setting_values: { cookies: 2 } } };
  writeFileSync(join(profile, "Default", "Preferences"), JSON.stringify(settings));
  // The headings looked for are German, and no till helper sets the language here.
  const options = { ...BROWSER, locale: "de-DE" };
  // A prepared profile folder can be used only with a persistent context; an ordinary launch
  // doesn't take one.
  const context = await chromium.launchPersistentContext(profile, options);
  try {
    const page = await context.newPage();
    await page.goto(inject("browserBuildUrl"));
    await page.getByRole("heading", { name: "Kolvani braucht den Speicher dieses Browsers" }).waitFor();
    await screenshot(page, "storage-refused");
  } finally {
    // The browser must be closed before its profile is removed, as it still uses the folder until
    // then.
    await context.close();
    rmSync(profile, { recursive: true });
  }
});

test("from the page's console, developers switch the log of all statements on", async () => {
  const { page } = await start({});
  await page.getByTestId("pos-settings").waitFor();
  // The wait begins before the click and is awaited after it, so a statement logged in between
  // isn't missed.
  const logged = page.waitForEvent("console", (message) => message.text().startsWith("[sql] "));
  // Passed as a string, the call is evaluated in the page's global scope, just as if typed into
  // its console.
  await page.evaluate("setSqlLogEnabled(true)");
  await page.getByTestId("pos-settings").click();
  await logged;
});

test("a page whose host ended says so", async () => {
  const { page, host } = await start({});
  // SIGKILL leaves the host no chance to say goodbye, so the page has to notice the broken
  // connection by itself.
  host!.kill("SIGKILL");
  await page.getByRole("heading", { name: "Die Verbindung zu Kolvani ist abgebrochen" }).waitFor();
  await screenshot(page, "host-lost");
});

test("a page's uncaught error reaches the crash collector", async () => {
  const collector = await startCrashCollector();
  const { page } = await start({ deployment: { crashReportUrl: collector.reportUrl } });
  await page.getByTestId("pos-settings").waitFor();
  // Rejected from a timer, the promise has nobody to handle it and becomes the page's own error,
  // not one of evaluate.
  await page.evaluate(() => void setTimeout(() => Promise.reject(new RangeError("lost drawer"))));
  await expect.poll(() => collector.requests.length).toBe(1);
  expect(JSON.parse(collector.requests[0]!.body.toString())).toMatchObject({ name: "RangeError", level: "error" });
  expect(findFault(collector.requests[0]!)).toBeUndefined();
  await collector.close();
});

test("another site in the same browser reaches neither the page nor the sockets", async () => {
  const { context, address } = await start({});
  const stranger = await context.newPage();
  // Another port of this device, which to the browser is the same site.
  const strangerUrl = `http://${new URL(address).hostname}:8999/`;
  // The browser answers this address itself, so nothing has to listen on port 8999.
  await stranger.route(strangerUrl, (route) => route.fulfill({ contentType: "text/html", body: "<p>stranger" }));
  await stranger.goto(strangerUrl);
  // The function runs inside the stranger's page and can't see the test's variables, so the till's
  // origin is handed in as an argument.
  const reached = await stranger.evaluate(async (origin) => {
    // Images and scripts may load across origins where fetch may not read, so a refused fetch
    // wouldn't speak for them. They need their own check by load or error.
    const settles = (element: HTMLElement) =>
      new Promise<boolean>((resolve) => {
        element.onload = () => resolve(true);
        element.onerror = () => resolve(false);
        document.documentElement.append(element);
      });
    const connects = (path: string) =>
      new Promise<boolean>((resolve) => {
        const socket = new WebSocket(origin.replace("http", "ws") + path);
        socket.onopen = () => resolve(true);
        socket.onerror = () => resolve(false);
      });
    // Cookies don't tell ports apart, so whatever the till's page holds may go along with this
    // request. fetch resolves on error statuses, too; false therefore means that the page got no
    // answer to read at all.
    return {
      read: await fetch(origin, { credentials: "include" }).then(
        () => true,
        () => false,
      ),
      picture: await settles(Object.assign(document.createElement("img"), { src: `${origin}/icon.svg` })),
      script: await settles(Object.assign(document.createElement("script"), { src: `${origin}/start-guard.js` })),
      native: await connects("/native"),
      database: await connects("/database"),
    };
  }, new URL(address).origin);
  expect(reached).toEqual({
    read: false,
    picture: false,
    script: false,
    native: false,
    database: false,
  });
});
