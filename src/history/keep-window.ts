const ask = (event: BeforeUnloadEvent) => event.preventDefault();
let running = 0;

/** Whoever closes the window before the work has ended is asked first: the rest would wait for the next start. */
export async function keepWindowDuring<Result>(work: Promise<Result>): Promise<Result> {
  if (running++ === 0) window.addEventListener("beforeunload", ask);
  try {
    return await work;
  } finally {
    if (--running === 0) window.removeEventListener("beforeunload", ask);
  }
}
