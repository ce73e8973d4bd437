import { RESERVE_PARTS } from "../platform/channel/reserve";
import { getPlatform } from "../platform/platform";
import { findDatabaseTrouble } from "./database-trouble";
import { isInTransaction } from "./transaction";

/**
 * Some megabytes of the disk are kept for what must not get lost once it has happened: a signature of the TSE, a
 * charged card. The file outlives any exchange of the database.
 */
let isThere = false;

/** After the first screen, and in most cases before the first sale. */
const EARLY_MS = 5_000;

export function makeReserveSoon(): void {
  setTimeout(() => {
    try {
      requireReserve();
    } catch (error) {
      console.error("[Database] No reserve:", error);
    }
  }, EARLY_MS);
}

/**
 * To be called before anything that can't be undone. Fails on a full disk alone: a file that another user made, or that
 * a virus scanner holds, must not stop the sales. Costs nothing once it is there.
 */
export function requireReserve(): void {
  if (isThere) return;
  try {
    getPlatform().sqlite.makeReserve();
    isThere = true;
  } catch (error) {
    if (findDatabaseTrouble(error) === "full") throw error;
    console.error("[Database] No reserve:", error);
  }
}

/** Sent, and not answered yet. */
const underWay = new Set<() => void>();

/** Stores what has happened already, at the cost of the reserve if need be. `store` may run several times. */
export function storeSurely<Result>(store: () => Result): Result {
  for (let partsGivenUp = 0; ; partsGivenUp++) {
    try {
      if (partsGivenUp > 0) storeUnderWay();
      return store();
    } catch (error) {
      // Within a transaction, all of it has to be repeated.
      if (partsGivenUp === RESERVE_PARTS || findDatabaseTrouble(error) !== "full" || isInTransaction()) throw error;
      // In one go with the repetition: nothing else of the till can take the room.
      isThere = false;
      try {
        getPlatform().sqlite.giveUpReserve();
      } catch {
        // Without a reserve, the repetition tells that the disk is full.
      }
    }
  }
}

function storeUnderWay(): void {
  for (const storeAgain of underWay) {
    storeAgain();
    underWay.delete(storeAgain);
  }
}

/**
 * For a write that nobody waits for, but on which the next one builds: `storeSurely` repeats it ahead of its own. Where
 * there is no next one, its failure is the caller's.
 */
export async function sendBefore(send: () => Promise<unknown>, storeAgain: () => void): Promise<void> {
  underWay.add(storeAgain);
  try {
    await send();
  } catch (error) {
    if (underWay.has(storeAgain)) throw error;
  } finally {
    underWay.delete(storeAgain);
  }
}
