const tails = new Map<string, Promise<unknown>>();

/**
 * Runs the steps that share a name one after the other, in the order in which they were asked for. The first one
 * begins within the call: a request that a customer waits for is on its way before the screen is drawn.
 */
export function runExclusively<Result>(name: string, step: () => Promise<Result>): Promise<Result> {
  const previous = tails.get(name);
  let begin = () => {};
  const run = previous
    ? previous.then(step, step)
    : new Promise<Result>((resolve) => {
        begin = () => resolve((async () => step())());
      });
  tails.set(name, run);
  const forget = () => {
    if (tails.get(name) === run) tails.delete(name);
  };
  run.then(forget, forget);
  begin();
  return run;
}
