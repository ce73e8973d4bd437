import { runExclusively } from "../base/run-exclusively";
import { throwIfSuperseded } from "./card-errors";

let end = new AbortController();
let background = new AbortController();
let lastEndMs = performance.now();
const running = new Set<Promise<unknown>>();

type Step<Result> = (signal: AbortSignal) => Promise<Result>;

/**
 * Whatever sends or settles a receipt's card payment takes its turn: a request that nobody waits for any more may
 * still reach the reader, and a payment may be under signature. `signal` also fires when the service stops.
 */
export function inReceiptTurn<Result>(
  receiptId: string,
  signal: AbortSignal | undefined,
  step: Step<Result>,
): Promise<Result> {
  background.abort();
  background = new AbortController();
  const run = takeTurn(receiptId, signal, step);
  const rest = () => {
    lastEndMs = performance.now();
  };
  run.then(rest, rest);
  return run;
}

/** Somebody at the till always goes first: `signal` fires when the cashier begins with any payment. */
export function inBackgroundTurn<Result>(receiptId: string, step: Step<Result>): Promise<Result> {
  return takeTurn(receiptId, background.signal, step);
}

/** Since the cashier's last payment; 0 while anything runs. One payment may follow another at once. */
export const getRestMs = (): number => (running.size > 0 ? 0 : performance.now() - lastEndMs);

function takeTurn<Result>(receiptId: string, signal: AbortSignal | undefined, step: Step<Result>): Promise<Result> {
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
