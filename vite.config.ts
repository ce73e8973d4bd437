import { execFileSync } from "node:child_process";
import react from "@vitejs/plugin-react";
import { defineConfig, type Plugin } from "vite";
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

/** The entry asks for the app only once it has the database: the browser can fetch and read both files before. */
const preloadApp: Plugin = {
  name: "preload-app",
  transformIndexHtml: {
    order: "post",
    handler(_html, { chunk }) {
      const files = chunk?.dynamicImports ?? [];
      return files.map((file) => ({
        tag: "link",
        attrs: { rel: "modulepreload", href: `./${file}` },
        injectTo: "head",
      }));
    },
  },
};

/** The page, built with the mode "device" or "browser". */
export default defineConfig(({ mode }) => ({
  plugins: [react(), preloadApp],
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
