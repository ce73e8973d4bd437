/*
 * Keeps a component up to date with an element's inner width.
 */
import { type RefObject, useLayoutEffect, useState } from "react";

/** 0 before the first layout; known before anything is painted. */
export function useElementWidth(element: RefObject<HTMLElement | null>): number {
  const [width, setWidth] = useState(0);
  useLayoutEffect(() => {
    if (!element.current) return;
    const measured = element.current;
    // A hidden element measures 0, so the last real width stays: 300 followed by 0 still gives
    // 300.
    const measure = () => setWidth((last) => measured.clientWidth || last);
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(measured);
    return () => observer.disconnect();
  }, [element]);
  return width;
}
