import { StateHolder } from "./state-holder";

/** What an engine tells of itself. A listener that fails harms neither the engine nor the other listeners. */
export class StatusHolder<Status extends object> extends StateHolder<Status> {
  readonly onChange = (listener: (status: Status) => void): (() => void) =>
    this.subscribe(() => listener(this.getState()));

  /** The listener also hears the present status, at once. */
  readonly onStatus = (listener: (status: Status) => void): (() => void) => {
    callSafely(() => listener(this.getState()));
    return this.onChange(listener);
  };
}

/** For calls beside a listener set, which guards its own. */
export function callSafely(call: () => void): void {
  try {
    call();
  } catch (error) {
    console.error(error);
  }
}
