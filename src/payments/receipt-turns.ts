import { runExclusively } from "../storage/run-exclusively";
import { throwIfSuperseded } from "./card-errors";

let end = new AbortController();
const running = new Set<Promise<unknown>>();

/**
 * Whatever sends or settles a receipt's card payment takes its turn: a request that nobody waits for any more may
 * still reach the reader, and a payment may be under signature. `signal` also fires when the service stops.
 */
export function inReceiptTurn<Result>(
  receiptId: string,
  signal: AbortSignal | undefined,
  step: (signal: AbortSignal) => Promise<Result>,
): Promise<Result> {
  const ended = AbortSignal.any(signal ? [signal, end.signal] : [end.signal]);
  const run = runExclusively(`card payment ${receiptId}`, async () => {
    throwIfSuperseded(ended);
    return step(ended);
  });
  const settled = run.then(
    () => {},
    () => {},
  );
  running.add(settled);
  void settled.then(() => running.delete(settled));
  return run;
}

/** Running payments stay pending; afterwards none writes into the database any more. */
export async function endReceiptTurns(): Promise<void> {
  end.abort();
  end = new AbortController();
  await Promise.all(running);
}
