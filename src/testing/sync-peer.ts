import { https } from "../../host/modules/https";
import { type SyncServerOptions, type SyncServerPeer, startSyncServer } from "../../peers/sync-server";
import { getPlatform, installPlatform } from "../platform/platform";
import { saveSyncSettings } from "../storage/settings/sync";

/** A simulated shop's server with which the till is paired, reached through the real module of the device host. */
export async function startPairedServer(options?: SyncServerOptions): Promise<SyncServerPeer> {
  const server = await startSyncServer(options);
  installPlatform({ ...getPlatform(), https });
  saveSyncSettings(server.pairTill());
  return server;
}
