import { type RefObject, useLayoutEffect, useRef, useState } from "react";

/** Drawn beforehand beyond the window's edges, so that a flick of the finger finds tiles there. */
const MARGIN_PX = 300;
/** After the rows in sight have been painted. */
const MARGIN_DELAY_MS = 50;

interface Options {
  rowCount: number;
  rowHeight: number;
  /** Which list is shown. Each keeps how far it was scrolled. */
  place: string;
}

interface VisibleRows {
  place: string;
  first: number;
  /** Not included. */
  end: number;
}

/**
 * The rows of a grid that the window shows, whatever scrolls: the grid, a dialog or the page. A shop's catalog has
 * thousands of tiles, and only those in sight are worth an element.
 */
export function useVisibleRows(grid: RefObject<HTMLElement | null>, { rowCount, rowHeight, place }: Options) {
  const topRows = (): VisibleRows => ({ place, first: 0, end: Math.ceil(innerHeight / rowHeight) });
  const [rows, setRows] = useState(topRows);
  const [offsets] = useState(() => new Map<string, number>());
  if (rows.place !== place) setRows(topRows());
  const scrolledPlace = useRef(place);

  useLayoutEffect(() => {
    const getTop = () => grid.current!.getBoundingClientRect().top;
    const measure = (marginPx: number) => {
      const top = getTop();
      const first = Math.max(0, Math.floor((-top - marginPx) / rowHeight));
      const end = Math.max(first, Math.ceil((innerHeight - top + marginPx) / rowHeight));
      setRows((last) => (last.first === first && last.end === end ? last : { place, first, end }));
    };
    const measureWithMargin = () => measure(MARGIN_PX);
    // Until something was scrolled, the first rows are the right ones, and no layout is forced ahead of the paint.
    if (offsets.size > 0) {
      // A window that is turned has other rows, and may scroll another element.
      if (scrolledPlace.current !== place) {
        const scroller = findScroller(grid.current);
        const offset = scroller.getBoundingClientRect().top - getTop();
        const coveredPx = Number.parseFloat(getComputedStyle(scroller).scrollPaddingTop) || 0;
        // A list that is new is shown from its top; one that is in full sight stays where it is.
        scroller.scrollTop += (offsets.get(place) ?? Math.min(offset, -coveredPx)) - offset;
      }
      measure(0);
    }
    scrolledPlace.current = place;
    const onScroll = () => {
      offsets.set(place, findScroller(grid.current).getBoundingClientRect().top - getTop());
      measureWithMargin();
    };
    // What stands above the grid may shrink, which moves other rows into the window without any scrolling.
    const neighbours = new ResizeObserver(measureWithMargin);
    const margin = setTimeout(() => {
      for (const part of findScroller(grid.current).children) neighbours.observe(part);
    }, MARGIN_DELAY_MS);
    // Scroll events don't bubble, but the document sees all of them on their way down.
    document.addEventListener("scroll", onScroll, { capture: true, passive: true });
    window.addEventListener("resize", measureWithMargin);
    return () => {
      clearTimeout(margin);
      neighbours.disconnect();
      document.removeEventListener("scroll", onScroll, { capture: true });
      window.removeEventListener("resize", measureWithMargin);
    };
  }, [grid, rowHeight, place, offsets]);

  return { first: Math.min(rows.first, rowCount), end: Math.min(rows.end, rowCount) };
}

function findScroller(element: HTMLElement | null): HTMLElement {
  for (let parent = element?.parentElement; parent; parent = parent.parentElement) {
    if (/auto|scroll/.test(getComputedStyle(parent).overflowY)) return parent;
  }
  return document.documentElement;
}
