import { fileURLToPath } from "node:url";
import { setDeployment } from "../src/platform/deployment";
import { COMMON_ADDRESS, createHostKey, drawAddress } from "./access";
import { openAppWindow, showRunningTill } from "./app-window";
import { FolderTakenError, takeDataFolder } from "./data-folder";
import { removeAdminPin } from "./database/admin-pin";
import { createHostModules, tseSessions } from "./modules";
import { reportHostError } from "./modules/crash-report-url";
import { parseStartOptions, type StartOptions, USAGE } from "./options";
import { type RunningHost, startHost } from "./server";
import { readStartFile, removeStartFile, writeStartFile } from "./start-file";

const USUAL_PORT = 4780;
const PARENT_CHECK_MS = 1_000;

async function listen({ port, dataFolder, deployment }: StartOptions): Promise<RunningHost> {
  const pageFolder = fileURLToPath(new URL("../device", import.meta.url));
  const modules = createHostModules(dataFolder);
  const address = await drawAddress();
  // Where all starts share one address, the port has to tell them apart.
  const usualPort = address === COMMON_ADDRESS ? 0 : USUAL_PORT;
  const options = { address, key: createHostKey(), dataFolder, deployment, pageFolder, modules };
  try {
    return await startHost({ ...options, port: port ?? usualPort });
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "EADDRINUSE") throw error;
    if (port !== undefined) throw new Error(`Port ${port} ist belegt. Mit --port einen anderen wählen.`);
    return startHost({ ...options, port: 0 });
  }
}

/** A later start needs the file to show this till. This one must come up without it too, as on a full disk. */
function keepStartFile(change: () => void): void {
  try {
    change();
  } catch (error) {
    console.error("Ein neuer Start kann diese Kasse nicht zeigen:", (error as Error).message);
  }
}

/** A till whose window was closed or crashed may run on unseen. */
async function showInstead(error: unknown, { dataFolder, isOpening, isPinForgotten }: StartOptions): Promise<void> {
  const address = readStartFile(dataFolder);
  // The PIN can't be removed under a running till, and whoever asks for that must learn it.
  if (!(error instanceof FolderTakenError) || !address || !isOpening || isPinForgotten) throw error;
  console.log(`${error.message} Das Fenster öffnet sich.`);
  process.exitCode = (await showRunningTill(address, dataFolder)) ? 0 : 1;
}

/** npm passes a signal on to its shell only: ending `npm start` would leave a till that nobody sees. */
function endWithNpm(stop: () => void): void {
  if (!process.env.npm_lifecycle_event) return;
  const parent = process.ppid;
  setInterval(() => process.ppid !== parent && stop(), PARENT_CHECK_MS).unref();
}

async function runTill(options: StartOptions): Promise<void> {
  const folderLock = takeDataFolder(options.dataFolder);
  process.on("exit", () => folderLock.close());
  keepStartFile(() => removeStartFile(options.dataFolder));
  if (options.isPinForgotten) removeAdminPin(options.dataFolder);
  const host = await listen(options);
  keepStartFile(() => writeStartFile(options.dataFolder, host.address));

  // One module's stray error must not end the sale at the counter; the database lives in a thread of its own.
  for (const event of ["uncaughtException", "unhandledRejection"]) {
    process.on(event, (error) => {
      console.error(error);
      void reportHostError(error);
    });
  }

  let isStopping = false;
  const stop = () => {
    if (isStopping) return;
    isStopping = true;
    void Promise.allSettled([host.close(), tseSessions.closeAll()]).then(() => process.exit(0));
  };
  process.on("SIGINT", stop);
  process.on("SIGTERM", stop);
  endWithNpm(stop);

  console.log(`Kolvani läuft: ${host.address}`);
  if (options.isOpening) await openAppWindow(host, options.dataFolder, stop);
}

async function main(): Promise<void> {
  // Everything that the till writes is its user's alone.
  process.umask(0o077);
  const options = parseStartOptions(process.argv.slice(2));
  setDeployment(options.deployment);
  await runTill(options).catch((error) => showInstead(error, options));
}

main().catch((error: Error & { code?: string }) => {
  console.error(error.message);
  if (error.code?.startsWith("ERR_PARSE_ARGS")) console.error(USAGE);
  process.exit(1);
});
