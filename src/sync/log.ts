/*
 * Writes the sync's console messages under one tag, each with its scope.
 */
import { store } from "../storage/app-store";

type Level = "log" | "warn" | "error";
export type SyncLogScope = "sse" | "init" | "engine" | "images" | "viewport" | "order" | "customerDisplay";

const TAG = "[KolvaniSync]";

const write =
  (level: Level) =>
  (scope: SyncLogScope, ...values: unknown[]): void => {
    // Read at each call, so that a message about images shows the picture counts of that moment.
    const { pictures, pendingPictures } = store.getState().sync.counts;
    console[level](TAG, scope, ...values, ...(scope === "images" ? [{ pictures, pendingPictures }] : []));
  };

export const syncLog = write("log");
export const syncWarn = write("warn");
export const syncError = write("error");
