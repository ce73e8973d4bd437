import { createFileEngine } from "../host/database/sqlite-engine";
import type { HttpsClient } from "../src/platform/https";
import { installPlatform } from "../src/platform/platform";

const refuse = () => Promise.reject(new Error("A data folder is written without a network"));
const NO_NETWORK: HttpsClient = { request: refuse, stream: refuse };

/** Lets the till's own stores write into a data folder. Stores that read the database while they load come after it. */
export function openTillFolder(folder: string, https: HttpsClient = NO_NETWORK): void {
  installPlatform({ sqlite: createFileEngine(folder), https, modules: {} });
}
