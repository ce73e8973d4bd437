/** Answers with each call whether it is still among as many as one second may have. */
export function createRateLimit(maxPerSecond: number): () => boolean {
  let secondStart = Number.NEGATIVE_INFINITY;
  let count = 0;
  return () => {
    const now = performance.now();
    if (now - secondStart >= 1000) {
      secondStart = now;
      count = 0;
    }
    return ++count <= maxPerSecond;
  };
}
