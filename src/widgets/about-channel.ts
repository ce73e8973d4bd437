/*
 * Carries requests to open (true) or close (false) the demo dialog from callers to the listeners
 * in one shared set.
 */
import { createListenerSet } from "../base/listeners";

const listeners = createListenerSet<boolean>((error) => console.warn("[Demo] dialog listener failed:", error));

export const openDemoModeDialog = (): void => listeners.notify(true);
export const closeDemoModeDialog = (): void => listeners.notify(false);
export const onDemoModeDialogChange = (listener: (isOpen: boolean) => void): (() => void) => listeners.add(listener);
