import { execFileSync } from "node:child_process";
import { chromium } from "playwright-core";
import { preview } from "vite";
import type { TestProject } from "vitest/node";

declare module "vitest" {
  interface ProvidedContext {
    browserEndpoint: string;
    /** Where the browser build is served; each browser context has a database of its own there. */
    browserBuildUrl: string;
  }
}

/** Builds what changed; one browser and one web server then serve all test files. */
export default async function setup(project: TestProject) {
  execFileSync(process.execPath, ["scripts/build.js"], { stdio: "inherit" });
  const executablePath = process.env.CHROMIUM ?? "/usr/bin/chromium";
  const browser = await chromium.launchServer({ executablePath, args: ["--no-sandbox"] });
  const server = await preview({
    mode: "browser",
    logLevel: "error",
    build: { outDir: "build/browser" },
    preview: { host: "127.0.0.1", port: 0 },
  });
  project.provide("browserEndpoint", browser.wsEndpoint());
  project.provide("browserBuildUrl", server.resolvedUrls!.local[0]!);
  return async () => {
    await browser.close();
    await server.close();
  };
}
