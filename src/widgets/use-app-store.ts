import { useSyncExternalStore } from "react";
import { type AppState, store } from "../storage/app-store";

/** Draws again when what is selected becomes another value or record. */
export function useAppStore<Selected>(select: (state: AppState) => Selected): Selected {
  return useSyncExternalStore(store.subscribe, () => select(store.getState()));
}
