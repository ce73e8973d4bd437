import { createHash } from "node:crypto";
import { existsSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";

process.chdir(join(import.meta.dirname, ".."));
// Test runners set another value, and the page would get React's far slower development build.
process.env.NODE_ENV = "production";

const COMMON_SOURCES = ["src", "package-lock.json", "vite.config.ts", "scripts/build.js"];
const PAGE_SOURCES = [...COMMON_SOURCES, "public", "index.html"];
const SOURCES = {
  device: PAGE_SOURCES,
  browser: PAGE_SOURCES,
  host: [...COMMON_SOURCES, "host", "peers"],
};

/** Changes with every source file's name, size and time, test files aside. */
function fingerprint(sources) {
  const hash = createHash("sha256");
  const add = (path) => {
    const stats = statSync(path);
    if (stats.isDirectory()) for (const name of readdirSync(path).sort()) add(join(path, name));
    else if (!/\.test\.tsx?$/.test(path)) hash.update(`${path}\0${stats.size}\0${stats.mtimeMs}\n`);
  };
  sources.forEach(add);
  return hash.digest("hex");
}

async function buildHost() {
  const { build } = await import("vite");
  await build({
    configFile: false,
    logLevel: "warn",
    publicDir: false,
    // Hundreds of small files would take longer to load than all the rest of the start. Machine code can't be bundled.
    ssr: { noExternal: true, external: ["better-sqlite3"] },
    build: {
      ssr: true,
      outDir: "build/host",
      emptyOutDir: true,
      target: "node20",
      rolldownOptions: {
        input: {
          main: "host/main.ts",
          thread: "host/database/thread.ts",
          copies: "host/database/copies-thread.ts",
          peers: "peers/demo.ts",
        },
        output: { entryFileNames: "[name].js" },
      },
    },
  });
}

async function buildPage(mode) {
  const { build } = await import("vite");
  await build({ mode, logLevel: "warn" });
}

/** Builds what changed since the last time; every target is a folder below build/. */
export async function buildChanged(targets) {
  for (const target of targets) {
    const stampPath = `build/${target}.stamp`;
    const stamp = fingerprint(SOURCES[target]);
    if (existsSync(stampPath) && readFileSync(stampPath, "utf8") === stamp) continue;
    // A build that breaks off must not pass for the former one.
    rmSync(stampPath, { force: true });
    const startedAtMs = Date.now();
    await (target === "host" ? buildHost() : buildPage(target));
    writeFileSync(stampPath, stamp);
    console.log(`Gebaut: ${target} (${Date.now() - startedAtMs} ms)`);
  }
}

if (process.argv[1] === import.meta.filename) {
  const { ensurePackages } = await import("./install.js");
  await ensurePackages();
  await buildChanged(["host", "device", "browser"]);
}
