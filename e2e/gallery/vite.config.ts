/*
 * Builds and serves the gallery as a web app of its own, with this folder as root and its own
 * cache and output folders.
 */
import react from "@vitejs/plugin-react";
import { defineConfig } from "vite";

/**
 * Order matters: an import without an extension tries ".web.js" first, so a package's web variant
 * wins. Prebundled dependencies get the same list.
 */
const extensions = [".web.js", ".tsx", ".ts", ".mjs", ".js", ".json"];

/** Draws widgets alone: no till, no host, no database. `npx vite --config e2e/gallery/vite.config.ts` */
export default defineConfig({
  root: import.meta.dirname,
  plugins: [react()],
  cacheDir: "../../node_modules/.vite-gallery",
  define: { __DEV__: "false", global: "globalThis" },
  resolve: { extensions },
  optimizeDeps: { exclude: ["@sqlite.org/sqlite-wasm"], rolldownOptions: { resolve: { extensions } } },
  server: { port: 5199, strictPort: true },
  build: {
    outDir: "../../build/gallery",
    emptyOutDir: true,
    target: "chrome120",
    chunkSizeWarningLimit: 4_000,
    reportCompressedSize: false,
  },
});
