import { execFileSync } from "node:child_process";
import { chromium } from "playwright-core";
import { preview } from "vite";
import type { TestProject } from "vitest/node";
import { BROWSER } from "./browser";

declare module "vitest" {
  interface ProvidedContext {
    browserEndpoint: string;
    /** Where the browser build is served; each browser context has a database of its own there. */
    browserBuildUrl: string;
    galleryUrl: string;
  }
}

const GALLERY_CONFIG = "e2e/gallery/vite.config.ts";

/** Builds what changed; one browser and the same web servers then serve all test files. */
export default async function setup(project: TestProject) {
  // Test runners set another value, and the pages would get React's far slower development build.
  const env = { ...process.env, NODE_ENV: "production" };
  const run = (...args: string[]) => execFileSync(process.execPath, args, { stdio: "inherit", env });
  run("scripts/build.js");
  run("node_modules/vite/bin/vite.js", "build", "--config", GALLERY_CONFIG, "--logLevel", "error");
  const browser = await chromium.launchServer(BROWSER);
  const serve = (configFile: string) =>
    preview({ configFile, mode: "browser", logLevel: "error", preview: { host: "127.0.0.1", port: 0 } });
  const servers = [await serve("vite.config.ts"), await serve(GALLERY_CONFIG)];
  const [browserBuildUrl, galleryUrl] = servers.map(({ resolvedUrls }) => resolvedUrls!.local[0]!);
  project.provide("browserEndpoint", browser.wsEndpoint());
  project.provide("browserBuildUrl", browserBuildUrl!);
  project.provide("galleryUrl", galleryUrl!);
  return async () => {
    await browser.close();
    for (const server of servers) await server.close();
  };
}
