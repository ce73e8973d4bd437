/*
 * Runs one copy job in a worker thread and posts a single outcome back, also when the job fails.
 */
import { parentPort, workerData } from "node:worker_threads";
import { createDatabaseCopies, type DatabaseCopies } from "./copies";

export interface CopyJob {
  dataFolder: string;
  method: keyof DatabaseCopies;
  args: unknown[];
}

export type CopyOutcome = { value: unknown } | { error: { message: string; code?: string } };

const { dataFolder, method, args } = workerData as CopyJob;

async function run(): Promise<CopyOutcome> {
  try {
    // The method is called detached from its object, so none of these methods may rely on `this`.
    const work = createDatabaseCopies(dataFolder)[method] as (...args: unknown[]) => Promise<unknown>;
    return { value: await work(...args) };
  } catch (error) {
    const { message, code } = error as NodeJS.ErrnoException;
    return { error: { message, code } };
  }
}

void run().then((outcome) => parentPort!.postMessage(outcome));
