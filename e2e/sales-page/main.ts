/*
 * Puts the sales functions on a global object, so that a test can call them from inside the page.
 * Before selling, open() installs a platform that has the database device but rejects network
 * requests, and fills in the TSE settings.
 */
import "../database/page/main";
import { installPlatform } from "../../src/platform/platform";
import * as browsing from "../../src/sales/catalog/catalog-browse";
import * as searching from "../../src/sales/catalog/catalog-search";
import * as catalog from "../../src/sales/catalog/catalog-store";
import * as pictures from "../../src/sales/catalog/pictures";
import * as lines from "../../src/sales/line-operations";
import * as lifecycle from "../../src/sales/receipt-lifecycle";
import * as queries from "../../src/sales/receipt-queries";
import { setSetting, TSE_KEYS } from "../../src/storage/settings-store";

/** The sales core without its screens, on the host's database. */
const salesTools = {
  ...browsing,
  ...searching,
  ...catalog,
  ...pictures,
  ...lines,
  ...lifecycle,
  ...queries,
  async open(): Promise<void> {
    const offline = () => Promise.reject(new Error("No network on this page"));
    installPlatform({
      sqlite: await tools.open.device(),
      https: { request: offline, stream: offline },
      modules: {},
    });
    // Settings alone make a TSE; nothing here calls it.
    for (const key of [TSE_KEYS.serverHost, TSE_KEYS.serverPort, TSE_KEYS.cashRegisterId, TSE_KEYS.authToken]) {
      setSetting(key, "1");
    }
  },
};

declare global {
  // It has to be var: TypeScript adds neither let nor const to the type of globalThis, and the
  // assignment below would not compile.
  var sales: typeof salesTools;
}

globalThis.sales = salesTools;
