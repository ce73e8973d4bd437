const REGISTRY_KEY = "__orvaneSyncSingletons";

type Registry = Record<string, unknown>;

/** One instance per process, however often the asking module is loaded (hot reload, lazily loaded bundles). */
export function runtimeSingleton<Instance>(name: string, factory: () => Instance): Instance {
  const root = globalThis as unknown as Record<string, Registry | undefined>;
  root[REGISTRY_KEY] ??= Object.create(null) as Registry;
  const registry = root[REGISTRY_KEY];
  registry[name] ||= factory();
  return registry[name] as Instance;
}
