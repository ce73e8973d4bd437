import { NotSetUp } from "./not-set-up";

/** Only reached by its route name: no control of the till leads here. */
export function FogStackTestScreen() {
  return <NotSetUp />;
}
