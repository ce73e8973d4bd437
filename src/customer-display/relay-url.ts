import { getSyncSettings, isSyncConfigured, isSyncEnabled } from "../storage/settings/sync";
import { buildBaseUrl } from "../sync/service";

/** Tills and displays talk through the shop's server. Null while the till has none. */
export function getRelayUrl(): string | null {
  if (!isSyncConfigured() || !isSyncEnabled()) return null;
  const { synchost, syncport } = getSyncSettings();
  return buildBaseUrl(synchost, syncport);
}
