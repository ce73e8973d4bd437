import { type Browser, type BrowserContextOptions, chromium, type Page } from "playwright-core";
import { afterAll, afterEach, beforeAll, inject } from "vitest";
import { PATIENCE_MS } from "./till";

/** For the tests of one file. The answer opens a scene; its page is closed after the test. */
export function prepareGallery() {
  let browser: Browser;
  let pages: Page[] = [];

  beforeAll(async () => {
    browser = await chromium.connect(inject("browserEndpoint"));
  });
  afterEach(async () => {
    await Promise.all(pages.map((page) => page.close()));
    pages = [];
  });
  afterAll(() => browser?.close());

  /** `prepare` runs in the page before anything else. */
  return async function openGallery(query: string, options: BrowserContextOptions = {}, prepare?: () => void) {
    const page = await browser.newPage({ viewport: { width: 1280, height: 800 }, ...options });
    page.setDefaultTimeout(PATIENCE_MS);
    pages.push(page);
    if (prepare) await page.addInitScript(prepare);
    await page.goto(`${inject("galleryUrl")}?${query}`);
    await page.getByTestId("open").waitFor({ state: "attached" });
    return page;
  };
}
