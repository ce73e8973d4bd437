/**
 * Receipts that are being paid: while the TSE signs or the reader takes over, their lines must not change,
 * or the customer pays and the TSE signs something else than the receipt says.
 */
const running = new Map<string, number>();

/** The answer ends the hold; calling it again does nothing. */
export function holdReceiptForCheckout(id: string): () => void {
  running.set(id, (running.get(id) ?? 0) + 1);
  let held = true;
  return () => {
    if (!held) return;
    held = false;
    const left = (running.get(id) ?? 1) - 1;
    if (left > 0) running.set(id, left);
    else running.delete(id);
  };
}

export function isReceiptInCheckout(id: string): boolean {
  return running.has(id);
}

export function listReceiptsInCheckout(): string[] {
  return [...running.keys()];
}
