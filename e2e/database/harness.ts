import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { fileURLToPath } from "node:url";
import { type Browser, type BrowserContext, chromium, type Page } from "playwright-core";
import { build } from "vite";
import { createHostKey, drawAddress } from "../../host/access";
import type { Deployment } from "../../src/platform/deployment";
import { BROWSER } from "../harness/browser";
import { PATIENCE_MS } from "../harness/till";
import type {} from "./page/main";

export type Build = "device" | "browser";

const here = (path: string) => fileURLToPath(new URL(path, import.meta.url));

/** A page with nothing but the database channel, served by the till's own host in a process that can be killed. */
export class DatabaseHarness {
  readonly folder = mkdtempSync(join(tmpdir(), "kolvani-database-"));
  readonly databaseFile = join(this.folder, "data", "test.db");
  private readonly hostFolder = here(`../../build/database-host-${process.pid}`);
  context!: BrowserContext;
  private browser!: Browser;
  private host?: ChildProcess;
  private ip = "";
  private port = 0;
  private readonly key = createHostKey();
  private address = "";

  /** Another page must load the database page's tools too. */
  constructor(
    private readonly pageRoot = here("page"),
    private readonly deployment: Partial<Deployment> = {},
  ) {}

  async start(): Promise<void> {
    mkdirSync(join(this.folder, "data"));
    await build({
      configFile: false,
      root: this.pageRoot,
      logLevel: "error",
      build: { outDir: join(this.folder, "page"), target: "chrome120" },
      worker: { format: "es" },
    });
    await build({
      configFile: false,
      logLevel: "error",
      publicDir: false,
      build: {
        ssr: true,
        // Below the project, where the host finds its packages.
        outDir: this.hostFolder,
        target: "node20",
        rolldownOptions: {
          input: { host: here("host-process.ts"), thread: here("../../host/database/thread.ts") },
          output: { entryFileNames: "[name].js" },
        },
      },
    });
    await this.startHost();
    this.browser = await chromium.launch(BROWSER);
    this.context = await this.browser.newContext();
    this.context.setDefaultTimeout(PATIENCE_MS);
    // Benchmarks run through tsx, which wraps named functions in a helper that the page doesn't know.
    await this.context.addInitScript("globalThis.__name = (named) => named");
  }

  /** The same place and key each time, so that an open page finds the host again. */
  async startHost(): Promise<void> {
    // On an address of its own, nobody else gets the port while the host is off.
    this.ip ||= await drawAddress();
    const parameters = [join(this.folder, "page"), join(this.folder, "data"), this.ip, String(this.port), this.key];
    parameters.push(JSON.stringify(this.deployment));
    this.host = spawn(process.execPath, [join(this.hostFolder, "host.js"), ...parameters], {
      stdio: ["ignore", "pipe", "inherit"],
    });
    const [line] = await once(createInterface(this.host.stdout!), "line");
    this.address = String(line);
    this.port = Number(new URL(this.address).port);
  }

  async killHost(): Promise<void> {
    const ended = once(this.host!, "exit");
    this.host!.kill("SIGKILL");
    await ended;
  }

  async openPage(): Promise<Page> {
    const page = await this.context.newPage();
    page.on("pageerror", (error) => console.error(error));
    await page.goto(this.address);
    await page.waitForFunction(() => "tools" in globalThis);
    return page;
  }

  /** A page whose global `database` is an open connection. */
  async openDatabase(build: Build): Promise<Page> {
    const page = await this.openPage();
    await page.evaluate(async (build) => {
      globalThis.database = (await tools.open[build]()).open("test.db");
    }, build);
    return page;
  }

  async closePages(): Promise<void> {
    for (const page of this.context.pages()) await page.close();
  }

  async stop(): Promise<void> {
    await this.browser?.close();
    if (this.host?.exitCode === null && this.host.signalCode === null) await this.killHost();
    for (const folder of [this.folder, this.hostFolder]) rmSync(folder, { recursive: true, force: true });
  }
}
