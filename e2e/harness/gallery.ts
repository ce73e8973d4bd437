import { type Browser, type BrowserContextOptions, chromium, type Page } from "playwright-core";
import { createServer, type ViteDevServer } from "vite";
import { afterAll, afterEach, beforeAll, inject } from "vitest";

/** Serves the gallery to the tests of one file. The answer opens a scene; its page is closed after the test. */
export function serveGallery() {
  let server: ViteDevServer;
  let browser: Browser;
  let pages: Page[] = [];

  beforeAll(async () => {
    server = await createServer({
      configFile: `${import.meta.dirname}/../gallery/vite.config.ts`,
      server: { port: 0, strictPort: false, hmr: false, watch: null },
      logLevel: "error",
    });
    await server.listen();
    browser = await chromium.connect(inject("browserEndpoint"));
  });
  afterEach(async () => {
    await Promise.all(pages.map((page) => page.close()));
    pages = [];
  });
  afterAll(async () => {
    await browser?.close();
    await server?.close();
  });

  /** `prepare` runs in the page before anything else. */
  return async function openGallery(query: string, options: BrowserContextOptions = {}, prepare?: () => void) {
    const page = await browser.newPage({ viewport: { width: 1280, height: 800 }, ...options });
    pages.push(page);
    if (prepare) await page.addInitScript(prepare);
    await page.goto(`${server.resolvedUrls!.local[0]}?${query}`);
    await page.getByTestId("open").waitFor({ state: "attached" });
    return page;
  };
}
