/*
 * Runs the till in a real page and checks what surrounds selling: PIN-protected settings, a
 * damaged or unreadable database, crash reports, narrow windows, keyboard use and screen readers.
 * Each test calls start first, which fills the shared till and page that the other helpers read.
 * restartWith then writes straight into the database file and reloads, which gives a test a stored
 * state to begin from. Tests about crash reports start their collector before the till, because
 * the till gets the report address when it starts.
 */
import { join } from "node:path";
import Database from "better-sqlite3";
import type { Page } from "playwright-core";
import { afterEach, expect, test } from "vitest";
import { startCrashCollector } from "../peers/crash-collector";
import { findAccessibilityFaults } from "./harness/axe";
import { typeAsScanner } from "./harness/input";
import { startTill, type Till, type TillOptions } from "./harness/till";

let till: Till;
let page: Page;

// If the very first start fails, till is still unset, and the optional call keeps a second error
// from covering the first.
afterEach(() => till?.close());

async function start(options: TillOptions = {}): Promise<void> {
  till = await startTill(options);
  page = till.page;
  // The settings button stands for a rendered till, so no test writes to the database or presses
  // anything during the start.
  await page.getByTestId("pos-settings").waitFor();
}

/** Changes the stored data behind the till's back, then starts the page anew. */
async function restartWith(sql: string): Promise<void> {
  const database = new Database(join(till.dataFolder, "orvane.db"));
  database.exec(sql);
  database.close();
  // Returns once the page has loaded, not once the till has rendered. Callers wait for whatever
  // they expect, since damaged data leads somewhere else than to the till.
  await page.reload();
}

/**
 * Key and value go into the SQL as they are, so neither may contain a single quote. The closing
 * semicolon lets several of these statements be joined for one exec.
 */
const setting = (key: string, value: string) =>
  `INSERT OR REPLACE INTO settings (key, value) VALUES ('${key}', '${value}');`;
const PROTECTED_SETTINGS = setting("adminpin", "4711") + setting("requireadminsettings", "1");

const press = (testId: string) => page.getByTestId(testId).click();
/**
 * Answers for this very moment, while press waits for its element. False also comes back for
 * something that has yet to appear.
 */
const isShown = (testId: string) => page.getByTestId(testId).isVisible();

async function enterPin(pin: string): Promise<void> {
  // fill replaces what the field holds, so a second attempt doesn't add to the first.
  await page.getByTestId("dialog-admin-pin-input").fill(pin);
  await page.keyboard.press("Enter");
}

test("every way into protected settings asks for the PIN and then leads where it was going", async () => {
  await start();
  await restartWith(PROTECTED_SETTINGS);
  // Pairs each way in with the section that must be open behind it. The last two lead through a
  // status dialog first.
  const entrances: [open: () => Promise<void>, section: string][] = [
    [() => press("pos-settings"), "baseinfo"],
    [() => press("pos-admin-status").then(() => press("dialog-admin-status-settings")), "admin"],
    [
      async () => {
        await press("pos-sync-status");
        await page.getByRole("dialog").getByRole("button", { name: "Einstellungen" }).click();
      },
      "sync",
    ],
  ];
  for (const [open, section] of entrances) {
    await open();
    await press("dialog-admin-pin-cancel");
    expect(await isShown("settings-screen")).toBe(false);

    // Opening the same way again also shows that a cancelled request doesn't block the next one.
    await open();
    // One dialog takes three entries: a blank counts as no PIN, 4712 as a wrong one, and 4711
    // passes with spaces around it.
    await enterPin(" ");
    await page.getByText("Bitte eine PIN eingeben").waitFor();
    await enterPin("4712");
    await page.getByText("Falsche Admin-PIN").waitFor();
    await enterPin(" 4711 ");
    await page.getByTestId("settings-screen").waitFor();
    expect(await page.getByTestId(`settings-section-${section}`).getAttribute("aria-current")).toBe("page");

    // The next entrance expects to be asked for the PIN again, so each round ends by giving up
    // admin mode.
    await press("settings-back");
    await press("pos-admin-status");
    await press("dialog-admin-surrender");
  }
  expect(till.pageErrors).toEqual([]);
});

test("a cancelled request is forgotten: a later PIN opens nothing", async () => {
  await start();
  await restartWith(PROTECTED_SETTINGS);
  await press("pos-settings");
  await page.keyboard.press("Escape");
  await press("pos-admin-status");
  await enterPin("4711");
  // This button shows that the PIN was accepted. Before that, a missing settings screen would
  // prove nothing.
  await page.getByRole("button", { name: "Admin-Modus" }).waitFor();
  expect(await isShown("settings-screen")).toBe(false);
});

test("a damaged database is named, reset with one press, and the till then starts clean", async () => {
  await start();
  await restartWith(
    `${setting("uitheme", "dark")} ${setting("language", "en")} ${setting("locationname", "Nord")}
     INSERT INTO ledger (id, "transaction") VALUES (1, 'x');`,
  );
  // The text is English because the stored language is still read in spite of the damage, as is
  // the location name Nord.
  await page.getByText("• unexpected rows in ledger: 1").waitFor();
  await page.getByText("Nord").waitFor();
  await press("database-reset-confirm");
  // The emptied settings hold no language either.
  await page.getByText("Datenbank zurückgesetzt").waitFor();
  await press("dialog-database-reset-close");
  // Nord came from a settings row, so its absence shows that the reset emptied the settings, not
  // just the ledger.
  expect(await page.getByText("Nord").count()).toBe(0);

  await page.reload();
  // Counting dialogs doesn't wait, so the till must have rendered before zero means that none came
  // up.
  await page.getByTestId("pos-settings").waitFor();
  expect(await page.getByRole("dialog").count()).toBe(0);
  expect(till.pageErrors).toEqual([]);
});

test("a database that can't be read ends in a notice and a fatal report", async () => {
  const collector = await startCrashCollector();
  await start({ deployment: { crashReportUrl: collector.reportUrl } });
  // The file stays a readable SQLite database; the version entry abc alone makes the start fail.
  await restartWith(setting("dbversion", "abc"));
  await page.getByRole("heading", { name: "Kolvani konnte nicht starten" }).waitFor();
  await expect.poll(() => collector.requests.length).toBe(1);
  expect(JSON.parse(collector.requests[0]!.body.toString())).toMatchObject({ level: "fatal", isFatal: true });
  await collector.close();
});

test("a screen that breaks ends in a notice, and the report names its component", async () => {
  const collector = await startCrashCollector();
  await start({ deployment: { crashReportUrl: collector.reportUrl } });
  // The script runs ahead of the page's own at the next load, so the first start stays whole and
  // the reload breaks wherever a ResizeObserver is created.
  await page.addInitScript(() => {
    window.ResizeObserver = class {
      constructor() {
        throw new Error("broken screen");
      }
    } as never;
  });
  await page.reload();
  await page.getByRole("heading", { name: "Kolvani konnte nicht starten" }).waitFor();
  await expect.poll(() => collector.requests.length).toBe(1);
  const report = JSON.parse(collector.requests[0]!.body.toString());
  expect(report).toMatchObject({ level: "fatal", componentStack: expect.stringContaining(" at ") });
  await collector.close();
});

test("a report gets three attempts, and the same error only one report in five minutes", async () => {
  const collector = await startCrashCollector();
  await start({ deployment: { crashReportUrl: collector.reportUrl } });
  // The timer lets evaluate return before the promise is rejected, which makes it an unhandled
  // rejection of the page. Rejected directly, it would fail the test's own call.
  const fail = (message: string, name = "Error") =>
    page.evaluate((error) => void setTimeout(() => Promise.reject(Object.assign(new Error(), error))), {
      message,
      name,
    });
  const messages = () => collector.requests.map(({ body }) => JSON.parse(body.toString()).message);

  // Errors of this name aren't reported: the lists below begin with "first".
  await fail("open in another tab", "DatabaseLockedError");
  collector.setFaults({ failStatus: 500 });
  await fail("first");
  // The 500 answers keep "first" busy with its retries. This error is dropped rather than queued,
  // as it appears in none of the lists below.
  await fail("while the first is under way");
  await expect.poll(messages).toEqual(["first", "first", "first"]);
  // The waits grow: at least one second before the second attempt and five before the third.
  const [first, second, third] = collector.requests.map(({ atMs }) => atMs) as [number, number, number];
  expect(second - first).toBeGreaterThanOrEqual(1000);
  expect(third - second).toBeGreaterThanOrEqual(5000);

  collector.setFaults({});
  // "first" stays silent although all three of its attempts were refused; "second" is a new
  // message and goes out at once.
  await fail("first");
  await fail("second");
  await expect.poll(messages).toEqual(["first", "first", "first", "second"]);
  // Moves the page's time on by 300,000 ms, the full five minutes, so "first" may be reported
  // again.
  await page.clock.install({ time: Date.now() + 300_000 });
  await fail("first");
  await expect.poll(messages).toEqual(["first", "first", "first", "second", "first"]);
  await collector.close();
});

test("on a narrow window the settings show either their menu or one section", async () => {
  await start({ viewport: { width: 390, height: 844 } });
  // The first heading tells which of the two is on show: Einstellungen for the menu, or the
  // section's own name.
  const title = () => page.getByTestId("settings-screen").getByRole("heading").first().innerText();
  await press("pos-settings");
  expect(await title()).toBe("Einstellungen");
  await press("settings-section-tse");
  expect(await title()).toBe("TSE");
  await press("settings-back");
  expect(await title()).toBe("Einstellungen");
  // In the wide window the menu marks TSE as current although the menu alone was on show before,
  // so the section opened last is remembered. Narrowed again, the window shows that section.
  await page.setViewportSize({ width: 844, height: 390 });
  const item = page.getByTestId("settings-section-tse");
  await expect.poll(() => item.getAttribute("aria-current")).toBe("page");
  const { y, height } = (await item.boundingBox())!;
  // The entry must end within the 390 pixels of height, visible without scrolling.
  expect(y + height).toBeLessThanOrEqual(390);
  await page.setViewportSize({ width: 390, height: 844 });
  await expect.poll(title).toBe("TSE");
});

test("the till can be steered without a mouse, and a scanner's Enter still presses nothing", async () => {
  await start();
  const focused = () => page.evaluate(() => (document.activeElement as HTMLElement).dataset.testid);
  await page.keyboard.press("Tab");
  expect(await focused()).toBe("pos-settings");
  // The settings button has the focus, so the scanner's closing Enter would open the settings if
  // it counted as a press.
  await typeAsScanner(page, "4006381333931\n");
  expect(await isShown("settings-screen")).toBe(false);

  await page.getByTestId("pos-settings").focus();
  // Leaving the button and coming back by keys ends in an ordinary Enter, which must press it.
  await page.keyboard.press("Shift+Tab");
  await page.keyboard.press("Tab");
  await page.keyboard.press("Enter");
  await page.getByTestId("settings-screen").waitFor();
  await page.keyboard.press("Tab");
  expect(await focused()).toBe("settings-back");
  await page.keyboard.press("Space");
  // Focus returns to the button that had opened the settings, so keyboard users go on where they
  // were.
  await expect.poll(focused).toBe("pos-settings");
  expect(till.pageErrors).toEqual([]);
});

test("screens and dialogs have names and roles for screen readers", async () => {
  await start();
  expect(await findAccessibilityFaults(page)).toEqual([]);
  await press("pos-admin-status");
  expect(await findAccessibilityFaults(page)).toEqual([]);
  // Both states are stored in one go: the database dialog comes first, and cancelling it gives way
  // to the PIN dialog.
  await restartWith(`${PROTECTED_SETTINGS} INSERT INTO ledger (id, "transaction") VALUES (1, 'x');`);
  await page.getByTestId("dialog-database-reset").waitFor();
  expect(await findAccessibilityFaults(page)).toEqual([]);
  await press("database-reset-cancel");
  await press("pos-settings");
  // A wrong PIN, so that the dialog is examined after a refused entry, too.
  await enterPin("1");
  expect(await findAccessibilityFaults(page)).toEqual([]);
});
