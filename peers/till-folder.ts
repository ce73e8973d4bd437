import { createFileEngine } from "../host/database/sqlite-engine";
import { installPlatform } from "../src/platform/platform";

/** Lets the till's own stores write into a data folder. Stores that read the database while they load come after it. */
export function openTillFolder(folder: string): void {
  const noNetwork = () => Promise.reject(new Error("A data folder is written without a network"));
  installPlatform({
    sqlite: createFileEngine(folder),
    https: { request: noNetwork, stream: noNetwork },
    modules: {},
  });
}
