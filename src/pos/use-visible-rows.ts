import { type RefObject, useLayoutEffect, useState } from "react";

/** Drawn beyond the window's edges, so that a flick of the finger finds tiles there. */
const MARGIN_PX = 300;

export interface VisibleRows {
  first: number;
  /** Not included. */
  end: number;
}

interface Options {
  rowCount: number;
  rowHeight: number;
  /** Which list is shown. Each keeps how far it was scrolled. */
  place: string;
}

/**
 * The rows of a grid that the window shows, whatever scrolls: the grid, a dialog or the page. A shop's catalog has
 * thousands of tiles, and only those in sight are worth an element.
 */
export function useVisibleRows(grid: RefObject<HTMLElement | null>, { rowCount, rowHeight, place }: Options) {
  const [rows, setRows] = useState<VisibleRows>(() => ({ first: 0, end: Math.ceil(innerHeight / rowHeight) }));
  const [scrolled] = useState(() => ({ place, offsets: new Map<string, number>() }));

  useLayoutEffect(() => {
    const scroller = findScroller(grid.current);
    const getOffset = () => scroller.getBoundingClientRect().top - grid.current!.getBoundingClientRect().top;
    if (scrolled.place !== place) {
      scrolled.place = place;
      const offset = getOffset();
      // A list that is new is shown from its top; one that is in full sight stays where it is.
      scroller.scrollTop += (scrolled.offsets.get(place) ?? Math.min(offset, 0)) - offset;
    }
    const measure = () => {
      if (!grid.current) return;
      const { top } = grid.current.getBoundingClientRect();
      const first = Math.max(0, Math.floor((-top - MARGIN_PX) / rowHeight));
      const end = Math.max(first, Math.ceil((innerHeight - top + MARGIN_PX) / rowHeight));
      setRows((last) => (last.first === first && last.end === end ? last : { first, end }));
    };
    const onScroll = () => {
      scrolled.offsets.set(place, getOffset());
      measure();
    };
    measure();
    // Scroll events don't bubble, but the document sees all of them on their way down.
    document.addEventListener("scroll", onScroll, { capture: true, passive: true });
    window.addEventListener("resize", measure);
    return () => {
      document.removeEventListener("scroll", onScroll, { capture: true });
      window.removeEventListener("resize", measure);
    };
  }, [grid, rowHeight, place, scrolled]);

  return { first: Math.min(rows.first, rowCount), end: Math.min(rows.end, rowCount) };
}

function findScroller(element: HTMLElement | null): HTMLElement {
  for (let parent = element?.parentElement; parent; parent = parent.parentElement) {
    if (/auto|scroll/.test(getComputedStyle(parent).overflowY)) return parent;
  }
  return document.documentElement;
}
