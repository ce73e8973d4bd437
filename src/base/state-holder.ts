import { createListenerSet } from "./listeners";

/** What a screen or dialog knows. A change can be read at once; React draws it through `useSyncExternalStore`. */
export class StateHolder<State extends object> {
  private readonly listeners = createListenerSet<void>();

  constructor(private state: State) {}

  readonly getState = (): State => this.state;
  readonly subscribe = (listener: () => void): (() => void) => this.listeners.add(listener);

  readonly setState = (changes: Partial<State>): void => {
    this.state = { ...this.state, ...changes };
    this.listeners.notify();
  };
}
