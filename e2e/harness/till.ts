import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { type Browser, type BrowserContext, chromium, type Page } from "playwright-core";
import type { Deployment } from "../../src/platform/deployment";

export type Build = "device" | "browser";

export interface TillOptions {
  build?: Build;
  deployment?: Partial<Deployment>;
  /** Kept afterwards; without it, the till gets a new folder that goes with it. */
  dataFolder?: string;
  locale?: string;
  viewport?: { width: number; height: number };
  hasTouch?: boolean;
  /** The host can make no file longer than 1 KB, as on a full disk. */
  isDiskFull?: boolean;
  /** Without it, the one that serves all tests. */
  browser?: Browser;
}

export interface Till {
  page: Page;
  context: BrowserContext;
  /** Lets a browser in; for the device build with its secret. */
  address: string;
  /** Device build only, like the host. */
  dataFolder: string;
  downloadsFolder: string;
  host?: ChildProcess;
  /** Uncaught errors of all pages. */
  pageErrors: Error[];
  /** One more page in the same browser. */
  openPage(): Promise<Page>;
  close(): Promise<void>;
}

/** Ends what is hopeless. No test may depend on how long anything takes on a busy machine. */
export const PATIENCE_MS = 120_000;

let testBrowser: Promise<Browser> | undefined;

/** Benchmarks run without the test runner. */
async function getProvided(key: "browserEndpoint" | "browserBuildUrl"): Promise<string> {
  const { inject } = await import("vitest");
  return inject(key);
}

function connectBrowser(): Promise<Browser> {
  testBrowser ??= getProvided("browserEndpoint").then((endpoint) => chromium.connect(endpoint));
  return testBrowser;
}

async function startHost(
  dataFolder: string,
  downloadsFolder: string,
  { deployment = {}, isDiskFull = false }: TillOptions,
) {
  const deploymentFile = join(dataFolder, "deployment.json");
  writeFileSync(deploymentFile, JSON.stringify(deployment));
  const options = ["--no-open", "--data", dataFolder, "--deployment", deploymentFile];
  const command = [process.execPath, "build/host/main.js", ...options];
  const [program, ...args] = isDiskFull ? ["sh", "-c", 'ulimit -f 1 && exec "$0" "$@"', ...command] : command;
  const host = spawn(program!, args, {
    stdio: ["ignore", "pipe", "inherit"],
    env: { ...process.env, XDG_DOWNLOAD_DIR: downloadsFolder },
  });
  const ready = once(createInterface(host.stdout), "line", { signal: AbortSignal.timeout(PATIENCE_MS) });
  const [line] = await Promise.race([ready, once(host, "exit")]);
  const address = /^Kolvani läuft: (\S+)$/.exec(String(line))?.[1];
  if (address) return { host, address };
  host.kill();
  throw new Error("The host did not start");
}

/** The real till as a user has it: its own host process and a page in a browser of its own. */
export async function startTill(options: TillOptions = {}): Promise<Till> {
  const { build = "device", deployment = {}, locale = "de-DE", hasTouch } = options;
  const { viewport = { width: 1280, height: 800 } } = options;
  const dataFolder = options.dataFolder ?? mkdtempSync(join(tmpdir(), "kolvani-"));
  const downloadsFolder = join(dataFolder, "downloads");
  const started = build === "device" ? await startHost(dataFolder, downloadsFolder, options) : undefined;
  const address = started?.address ?? (await getProvided("browserBuildUrl"));

  const context = await (options.browser ?? (await connectBrowser())).newContext({ locale, viewport, hasTouch });
  context.setDefaultTimeout(PATIENCE_MS);
  const pageErrors: Error[] = [];
  context.on("weberror", (error) => pageErrors.push(error.error()));
  if (build === "browser") await context.route("**/deployment.json", (route) => route.fulfill({ json: deployment }));

  async function openPage(): Promise<Page> {
    const page = await context.newPage();
    await page.goto(address);
    // The start text goes when the app or a notice takes its place.
    await page.locator("#root > .notice").waitFor({ state: "detached" });
    return page;
  }

  async function close(): Promise<void> {
    await context.close();
    if (started && started.host.exitCode === null && started.host.signalCode === null) {
      const ended = once(started.host, "exit");
      started.host.kill();
      await ended;
    }
    if (!options.dataFolder) rmSync(dataFolder, { recursive: true, force: true });
  }

  try {
    const page = await openPage();
    return { page, context, address, dataFolder, downloadsFolder, host: started?.host, pageErrors, openPage, close };
  } catch (error) {
    await close();
    throw error;
  }
}
