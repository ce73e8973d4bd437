import { useState, useSyncExternalStore } from "react";
import type { StateHolder } from "../base/state-holder";

/** Makes the holder once, and draws again after each of its changes. */
export function useStateHolder<State extends object, Holder extends StateHolder<State>>(
  create: () => Holder & StateHolder<State>,
): [Holder, State] {
  const [holder] = useState(create);
  return [holder, useSyncExternalStore(holder.subscribe, holder.getState)];
}
