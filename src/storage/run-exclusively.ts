const tails = new Map<string, Promise<unknown>>();

/** Runs the steps that share a name one after the other, in the order in which they were asked for. */
export function runExclusively<Result>(name: string, step: () => Promise<Result>): Promise<Result> {
  const previous = tails.get(name) ?? Promise.resolve();
  const run = previous.then(step, step);
  tails.set(name, run);
  const forget = () => {
    if (tails.get(name) === run) tails.delete(name);
  };
  run.then(forget, forget);
  return run;
}
