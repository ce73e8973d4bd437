import { execFileSync } from "node:child_process";
import react from "@vitejs/plugin-react";
import { defineConfig } from "vite";
import manifest from "./package.json" with { type: "json" };

/** Tells installations apart; empty where the sources came without their history. */
function createBuildStamp(): string {
  try {
    const revision = execFileSync("git", ["rev-parse", "--short=7", "HEAD"], { encoding: "utf8", stdio: "pipe" });
    return `${new Date().toISOString().replace(/\D/g, "").slice(2, 12)}-${revision.slice(0, 7)}`;
  } catch {
    return "";
  }
}

/** The page, built with the mode "device" or "browser". */
export default defineConfig(({ mode }) => ({
  plugins: [react()],
  base: "./",
  publicDir: "public",
  define: {
    __DEV__: "false",
    global: "globalThis",
    "import.meta.env.APP_VERSION": JSON.stringify(manifest.version),
    "import.meta.env.APP_BUILD_ID": JSON.stringify(createBuildStamp()),
  },
  // React Native packages keep their browser variant beside the native one.
  resolve: { extensions: [".web.js", ".tsx", ".ts", ".mjs", ".js", ".json"] },
  build: {
    outDir: `build/${mode}`,
    emptyOutDir: true,
    target: "chrome120",
    chunkSizeWarningLimit: 4_000,
    reportCompressedSize: false,
  },
  // What every web server of the browser build must send.
  preview: {
    headers: { "Cross-Origin-Opener-Policy": "same-origin", "Cross-Origin-Embedder-Policy": "require-corp" },
  },
  worker: { format: "es" },
}));
