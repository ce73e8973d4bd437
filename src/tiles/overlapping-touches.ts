import type { PointerEvent as ReactPointerEvent } from "react";

const down = new Set<number>();
const overlapping = new Set<number>();

function noteDown({ pointerType, pointerId, isPrimary }: PointerEvent): void {
  if (pointerType !== "touch") return;
  // The first finger on the glass. Whatever is left over from before has got lost.
  if (isPrimary) {
    down.clear();
    overlapping.clear();
  }
  down.add(pointerId);
  if (down.size > 1) for (const id of down) overlapping.add(id);
}

const noteUp = ({ pointerId }: PointerEvent): void => void down.delete(pointerId);

// Ahead of every handler in the page. Tests without a page have no touches.
globalThis.addEventListener?.("pointerdown", noteDown, { capture: true });
for (const end of ["pointerup", "pointercancel"] as const) {
  globalThis.addEventListener?.(end, noteUp, { capture: true });
}

/** Another finger was down meanwhile: the browser then sends no click for either of them. */
export function hasOverlapped({ pointerId }: ReactPointerEvent): boolean {
  return overlapping.has(pointerId);
}
