/** Answers with each call whether it is still within what one second may have. */
export function createRateLimit(maxPerSecond: number): (cost?: number) => boolean {
  let secondStart = Number.NEGATIVE_INFINITY;
  let count = 0;
  return (cost = 1) => {
    const now = performance.now();
    if (now - secondStart >= 1000) {
      secondStart = now;
      count = 0;
    }
    count += cost;
    return count <= maxPerSecond;
  };
}
