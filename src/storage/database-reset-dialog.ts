/*
 * Passes requests to show or hide the reset dialog from any caller to the registered listeners,
 * without keeping the dialog's state here.
 */
import { createListenerSet } from "./listeners";

export interface DatabaseProblemDetails {
  /** The problems that the layout check found. */
  errors: string[];
}

export interface DatabaseResetDialogState {
  visible: boolean;
  details: DatabaseProblemDetails | null;
}

const listeners = createListenerSet<DatabaseResetDialogState>((error) =>
  console.warn("[DatabaseReset] dialog listener failed:", error),
);

export function openDatabaseResetDialog(details: DatabaseProblemDetails | null = null): void {
  listeners.notify({ visible: true, details });
}

/**
 * Clears the details too, so that old problems don't stay with a hidden dialog.
 */
export function closeDatabaseResetDialog(): void {
  listeners.notify({ visible: false, details: null });
}

export function onDatabaseResetDialogChange(listener: (state: DatabaseResetDialogState) => void): () => void {
  return listeners.add(listener);
}
