import { parseDeployment, setDeployment } from "../deployment";
import { pageSamples } from "../page-samples";
import type { Platform } from "../platform";
import { fetchClient } from "./https";
import { openBrowserSqlite } from "./sqlite";

/** A reloaded page may ask before the browser has freed its own old lock. */
const HANDOVER_MS = 1_000;

/** Resolves to false when another tab has the till open; otherwise the lock lasts as long as the page. */
function holdOnlyPage(): Promise<boolean> {
  return new Promise((resolve, reject) => {
    navigator.locks
      .request("orvane-page", { signal: AbortSignal.timeout(HANDOVER_MS) }, () => {
        resolve(true);
        return new Promise(() => undefined);
      })
      .catch((error: DOMException) => {
        // Any other failure: the browser refuses the lock itself, as it does all storage.
        if (error.name === "TimeoutError") resolve(false);
        else reject(error);
      });
  });
}

/** The installation's file beside the page. */
async function readDeployment(): Promise<void> {
  const response = await fetch("deployment.json", { cache: "no-cache" });
  if (response.ok) setDeployment(parseDeployment(await response.json()));
  else if (response.status !== 404) throw new Error(`deployment.json: HTTP ${response.status}`);
}

/** Undefined when another page of the till is open. */
export async function createBrowserPlatform(): Promise<Platform | undefined> {
  if (!(await holdOnlyPage())) return undefined;
  await readDeployment();
  return { sqlite: await openBrowserSqlite(), https: fetchClient, modules: { SampleAsset: pageSamples }, localStorage };
}
