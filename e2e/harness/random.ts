/** The same numbers for the same seed. */
export function createRandom(seed: number) {
  let state = seed;
  const next = () => {
    // `>>> 0` keeps the state between 0 and 2 ** 32 - 1, so next() stays below 1 and below(limit)
    // below its limit.
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
    return state / 2 ** 32;
  };
  const below = (limit: number) => Math.floor(next() * limit);
  return {
    next,
    below,
    isLikely: (share: number) => next() < share,
    // An empty list yields undefined.
    pick: <Item>(items: readonly Item[]): Item => items[below(items.length)]!,
  };
}

export type Random = ReturnType<typeof createRandom>;
