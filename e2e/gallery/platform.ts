/*
 * Installs a platform for the gallery whose databases live in memory and whose network and file
 * operations are refused.
 */
import sqlite3InitModule from "@sqlite.org/sqlite-wasm";
import { openWasmDatabase } from "../../src/platform/browser/wasm-database";
import { connectInProcess } from "../../src/platform/channel/statements";
import { installPlatform } from "../../src/platform/platform";

/** Settings in memory, gone with the page. */
export async function installGalleryPlatform(): Promise<void> {
  const sqlite = await sqlite3InitModule();
  // Each call gives a new, empty database.
  const open = () => connectInProcess(openWasmDatabase(sqlite, new sqlite.oo1.DB(":memory:")));
  // Rejects rather than throws, so callers meet the refusal where they handle a failed promise.
  const refuse = () => Promise.reject(new Error("No network in the gallery"));
  installPlatform({
    sqlite: {
      open,
      location: "",
      copyFile: refuse,
      setFileAside: refuse,
      replaceFile: refuse,
      // In memory there is no disk room to hold back.
      makeReserve() {},
      giveUpReserve() {},
    },
    https: { request: refuse, stream: refuse },
    modules: {},
  });
}
