/**
 * What lets a page into the device host. The host's address brings the key; it then lives in the browser's storage, which
 * belongs to this very port: a cookie would go along to every other port of the device.
 */
export const HOST_KEY_HEADER = "x-kolvani-key";

const STORAGE_NAME = "kolvani.hostKey";

let accepted = "";

function readStored(): string | null {
  try {
    return localStorage.getItem(STORAGE_NAME);
  } catch {
    return null;
  }
}

/** Those worth a try. Any link can name a wrong one, so the stored key gets its turn too. */
export function listHostKeys(): string[] {
  const keys = [new URL(location.href).searchParams.get("login"), readStored()];
  return [...new Set(keys)].filter((key) => key !== null && /^[\w-]+$/.test(key)) as string[];
}

/** For a key that the host has accepted. */
export function keepHostKey(key: string): void {
  accepted = key;
  try {
    localStorage.setItem(STORAGE_NAME, key);
    // A reload needs it no longer in the address, where it could be read off the screen.
    history.replaceState(history.state, "", location.pathname);
  } catch {
    // Without storage, it stays in the address.
  }
}

/** Empty where no host has let the page in. */
export const getHostKey = (): string => accepted;

const REFUSED = "HOST_KEY_REFUSED";

export const createHostKeyRefusedError = () =>
  Object.assign(new Error("The device host does not know this page's key"), { code: REFUSED });

export const isHostKeyRefused = (error: unknown): boolean =>
  (error as { code?: unknown } | undefined)?.code === REFUSED;
