import react from "@vitejs/plugin-react";
import { defineConfig } from "vite";

/** The page, built with the mode "device" or "browser". */
export default defineConfig(({ mode }) => ({
  plugins: [react()],
  base: "./",
  publicDir: "public",
  define: { __DEV__: "false", global: "globalThis" },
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
