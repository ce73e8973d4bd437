/** A part of the till that works by itself, beside the screens. */
export interface Service {
  name: string;
  /** Begins with an empty status: the settings, or the whole database, may be others than before. */
  start: () => unknown;
  /** Once it has settled, nothing of the service reads or writes the database any more. */
  stop: () => unknown;
  runsOnCustomerDisplay: boolean;
}

/** A service that doesn't come to rest must not keep the user from a working till. */
const STOP_TIMEOUT_MS = 5000;

let services: readonly Service[] = [];

/** In the order in which they start. The table itself stands above all services; this is how lower layers reach them. */
export function defineServices(table: readonly Service[]): void {
  services = table;
}

export const isTillOnly = ({ runsOnCustomerDisplay }: Service): boolean => !runsOnCustomerDisplay;

/** One that can't start must not cost the shop the others. */
export function startServices(isWanted: (service: Service) => boolean): void {
  for (const { name, start } of services.filter(isWanted)) {
    // The wrapper also catches what is thrown at once.
    (async () => start())().catch((error) => console.error(`Starting ${name} failed:`, error));
  }
}

/** Stops them one after the other, in the order in which they start: sync first, which feeds the others. */
export async function stopServices(isWanted: (service: Service) => boolean = () => true): Promise<void> {
  for (const service of services.filter(isWanted)) await stopInTime(service);
}

async function stopInTime({ name, stop }: Service): Promise<void> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  try {
    const timeout = new Promise((_, reject) => {
      timer = setTimeout(() => reject(new Error("did not stop in time")), STOP_TIMEOUT_MS);
    });
    await Promise.race([stop(), timeout]);
  } catch (error) {
    console.warn(`Stopping ${name} failed:`, error);
  } finally {
    clearTimeout(timer);
  }
}
