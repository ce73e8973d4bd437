const ask = (event: BeforeUnloadEvent) => event.preventDefault();
let running = 0;

/** Whoever closes the window before the work has ended is asked first: what its end would have brought may be lost. */
export async function keepWindowDuring<Result>(work: Promise<Result>): Promise<Result> {
  if (running++ === 0) globalThis.window?.addEventListener("beforeunload", ask);
  try {
    return await work;
  } finally {
    if (--running === 0) globalThis.window?.removeEventListener("beforeunload", ask);
  }
}
