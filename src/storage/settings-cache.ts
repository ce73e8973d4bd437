/** The one in-memory copy of table `settings`; null until the settings store has loaded it. */
let cache: Map<string, string> | null = null;

export function getSettingsCacheSnapshot(): Map<string, string> | null {
  return cache;
}

export function setSettingsCacheSnapshot(loaded: Map<string, string> | null): void {
  cache = loaded;
}

export function invalidateSettingsCache(): void {
  cache = null;
}
