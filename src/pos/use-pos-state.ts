import { useSyncExternalStore } from "react";
import type { PosController } from "./pos-controller";
import type { PosBodyState } from "./pos-state";

/** Draws again only when the answer is another one, so it must not be a new object each time. */
export function usePosState<Part>({ state }: PosController, select: (state: PosBodyState) => Part): Part {
  return useSyncExternalStore(state.subscribe, () => select(state.get()));
}
