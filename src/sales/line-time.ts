let last = 0;

/** Line ids are made of the time: two operations within one millisecond must not share it. */
export function nextLineTime(): number {
  last = Math.max(Date.now(), last + 1);
  return last;
}
