/**
 * The device's back button: the Escape key and the browser's Back. Whatever can be left (a dialog, a screen)
 * adds a handler while it is open; the one added last is asked first.
 */
export type BackHandler = () => boolean;

const handlers: BackHandler[] = [];

export function addBackHandler(handler: BackHandler): () => void {
  listenToBrowser();
  handlers.push(handler);
  addHistoryEntries();
  return () => {
    const index = handlers.lastIndexOf(handler);
    if (index >= 0) handlers.splice(index, 1);
  };
}

/** True when a handler has taken the press. */
export function pressBack(): boolean {
  return handlers.toReversed().some((handler) => handler());
}

/**
 * Back only reaches the page while history holds an entry of ours to leave. Entries are added when something opens,
 * because the browser skips those that a page adds without a touch or key, and stay for the next dialog
 * when one closes by other means.
 */
let historyEntries = 0;
let isListening = false;

function listenToBrowser(): void {
  if (isListening || typeof document === "undefined") return;
  isListening = true;
  historyEntries = readEntries(history.state);
  document.addEventListener("keydown", (event) => {
    if (event.key !== "Escape" || event.repeat || event.isComposing || event.defaultPrevented) return;
    if (pressBack()) event.preventDefault();
  });
  window.addEventListener("popstate", (event) => {
    const isForward = readEntries(event.state) >= historyEntries;
    historyEntries = readEntries(event.state);
    if (isForward) return;
    pressBack();
    // A dialog that stays open needs its entry again; one that closes is gone by then.
    setTimeout(addHistoryEntries);
  });
}

function addHistoryEntries(): void {
  if (!isListening) return;
  while (historyEntries < handlers.length) history.pushState({ backEntries: ++historyEntries }, "");
}

function readEntries(state: unknown): number {
  return Number((state as { backEntries?: number } | null)?.backEntries ?? 0);
}
