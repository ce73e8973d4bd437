import { createListenerSet } from "../base/listeners";
import { addBackHandler } from "../platform/back-button";

export interface Route {
  key: number;
  name: string;
  params: Readonly<Record<string, unknown>>;
}

type FocusEvent = "focus" | "blur";

/** A screen's own handle: it also tells when another screen covers it and when it is back on top. */
export interface ScreenNavigation {
  navigate: typeof navigationRef.navigate;
  goBack: typeof navigationRef.goBack;
  isFocused: () => boolean;
  addListener: (event: FocusEvent, listener: () => void) => () => void;
}

let routes: readonly Route[] = [];
let nextKey = 1;
const removeBackHandlers = new Map<number, () => void>();
const listeners = createListenerSet<void>();

/** The screens that lie on each other; the last one is shown. Usable from outside the screen tree. */
export const navigationRef = {
  isReady: (): boolean => routes.length > 0,
  getRoutes: (): readonly Route[] => routes,
  subscribe: (listener: () => void): (() => void) => listeners.add(listener),

  /** Makes the first screen; called by the navigator when it mounts. */
  start(name: string): void {
    if (routes.length === 0) setRoutes([{ key: nextKey++, name, params: {} }]);
  },

  /** Goes back to the screen when it is open already, and hands it the new parameters; else lays it on top. */
  navigate(name: string, params: Readonly<Record<string, unknown>> = {}): void {
    if (routes.length === 0) return;
    const index = routes.findIndex((route) => route.name === name);
    const open = routes[index];
    if (open) {
      setRoutes([...routes.slice(0, index), { ...open, params: { ...open.params, ...params } }]);
      return;
    }
    const key = nextKey++;
    // Before the screen mounts, so that its own handlers are asked first.
    removeBackHandlers.set(key, addBackHandler(navigationRef.goBack));
    setRoutes([...routes, { key, name, params }]);
  },

  goBack(): boolean {
    if (routes.length < 2) return false;
    setRoutes(routes.slice(0, -1));
    return true;
  },
};

function setRoutes(next: readonly Route[]): void {
  const kept = new Set(next.map((route) => route.key));
  for (const { key } of routes) {
    if (kept.has(key)) continue;
    removeBackHandlers.get(key)?.();
    removeBackHandlers.delete(key);
  }
  routes = next;
  listeners.notify();
}
