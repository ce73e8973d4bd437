import { createListenerSet } from "../base/listeners";

const listeners = createListenerSet<void>((error) => console.warn("[e2e] ui refresh listener failed:", error));

/** For screens that show data which engines and dialogs change behind their backs. */
export function onUiRefresh(listener: () => void): () => void {
  return listeners.add(listener);
}

export function requestUiRefresh(): void {
  listeners.notify();
}
