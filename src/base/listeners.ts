export type Listener<Event> = (event: Event) => void;

export interface ListenerSet<Event> {
  /** Holds a function once, however often it is added; the answer removes it again. */
  add(listener: Listener<Event>): () => void;
  /** Calls every listener in the order of registration; one that throws doesn't keep the next from its call. */
  notify(event: Event): void;
}

export function createListenerSet<Event>(onListenerError: (error: unknown) => void = () => {}): ListenerSet<Event> {
  const listeners = new Set<Listener<Event>>();
  return {
    add(listener) {
      if (typeof listener !== "function") return () => {};
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    notify(event) {
      for (const listener of [...listeners]) {
        try {
          listener(event);
        } catch (error) {
          onListenerError(error);
        }
      }
    },
  };
}
