import { type ReactNode, useEffect, useRef, useState } from "react";

/** Drawn beforehand, so that a flick of the finger finds rows there. */
const MARGIN = "600px 0px";
export const USUAL_ROW_HEIGHT_PX = 57;

/** Rows that can be pressed are buttons, which are no wider than their text anywhere else. */
const ROWS = { display: "flex", flexDirection: "column" } as const;

export interface RowGroupProps {
  rowCount: number;
  /** Also out of sight. */
  isNeeded: boolean;
  children: () => ReactNode;
}

/** A stretch of a long list, as an empty space while it is far from sight: a press then changes only rows in view. */
export function RowGroup({ rowCount, isNeeded, children }: RowGroupProps) {
  const box = useRef<HTMLDivElement>(null);
  const [{ isNear, heightPx }, setPlace] = useState({ isNear: false, heightPx: rowCount * USUAL_ROW_HEIGHT_PX });
  useEffect(() => {
    const observer = new IntersectionObserver(
      ([entry]) => setPlace({ isNear: entry!.isIntersecting, heightPx: entry!.boundingClientRect.height }),
      // The page's edges and those of a list that scrolls by itself.
      { rootMargin: MARGIN, scrollMargin: MARGIN } as IntersectionObserverInit,
    );
    observer.observe(box.current!);
    return () => observer.disconnect();
  }, []);
  const isShown = isNear || isNeeded;
  return (
    <div ref={box} style={isShown ? ROWS : { height: heightPx }}>
      {isShown && children()}
    </div>
  );
}
