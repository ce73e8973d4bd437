export function scrollToCentre(area: HTMLElement, row: Element): void {
  scrollTo(area, () => {
    const [areaBox, rowBox] = [area.getBoundingClientRect(), row.getBoundingClientRect()];
    return area.scrollTop + rowBox.top - areaBox.top - (areaBox.height - rowBox.height) / 2;
  });
}

export const scrollToEnd = (area: HTMLElement): void => scrollTo(area, () => area.scrollHeight);

/**
 * Glides over the last screenful only: whoever looks on waits for the line. Rows that were never in sight have
 * estimated heights, so the goal may move on the way.
 */
function scrollTo(area: HTMLElement, getTop: () => number, triesLeft = 4): void {
  const top = Math.min(Math.max(0, getTop()), area.scrollHeight - area.clientHeight);
  const distance = top - area.scrollTop;
  if (Math.abs(distance) < 1 || triesLeft === 0) return;
  if (Math.abs(distance) > area.clientHeight) area.scrollTop = top - Math.sign(distance) * area.clientHeight;
  area.addEventListener("scrollend", () => scrollTo(area, getTop, triesLeft - 1), { once: true });
  area.scroll({ top, behavior: "smooth" });
}
