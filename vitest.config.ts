import { defineConfig } from "vitest/config";

export default defineConfig({
  test: {
    projects: [
      {
        // The component kit's files for the web are ES modules that Node alone can't load.
        resolve: {
          extensions: [".web.js", ".ts", ".tsx", ".mjs", ".js", ".json"],
          alias: ["react-native-paper", "react-native-safe-area-context"].map((name) => ({
            find: new RegExp(`^${name}$`),
            replacement: `${import.meta.dirname}/node_modules/${name}/lib/module/index.js`,
          })),
        },
        test: {
          name: "unit",
          sequence: { groupOrder: 1 },
          server: { deps: { inline: [/react-native/, /@callstack/] } },
          include: ["{src,host,peers,scripts}/**/*.test.{ts,tsx}"],
          setupFiles: ["src/testing/setup.ts"],
          // A busy machine alone must not fail a test: hashing PINs takes a second on an idle one.
          testTimeout: 30_000,
        },
      },
      {
        test: {
          name: "e2e",
          sequence: { groupOrder: 2 },
          include: ["e2e/**/*.test.ts"],
          globalSetup: ["e2e/harness/global-setup.ts"],
          // These only end what is hopeless: a busy machine alone must not fail a test.
          testTimeout: 300_000,
          hookTimeout: 300_000,
          expect: { poll: { timeout: 120_000 } },
          maxWorkers: "50%",
        },
      },
    ],
  },
});
