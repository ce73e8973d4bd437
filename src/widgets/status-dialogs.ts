/*
 * Lets code open a status dialog without holding a reference to it: the name goes in through one
 * function and out to the subscribed listeners.
 */
import { createListenerSet } from "../base/listeners";

export type StatusDialogName = "tse" | "sync" | "recon" | "printer" | "backups" | "info";

const listeners = createListenerSet<StatusDialogName>((error) =>
  console.warn("[StatusDialog] listener failed:", error),
);

/** Each status dialog listens for its own name. */
export const onStatusDialogOpen = (listener: (name: StatusDialogName) => void): (() => void) => listeners.add(listener);
export const openStatusDialog = (name: StatusDialogName): void => listeners.notify(name);
