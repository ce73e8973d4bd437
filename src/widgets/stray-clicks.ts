/** People who mean it take longer to aim anew, or aim somewhere else. */
const SECOND_CLICK_MS = 350;
const SAME_SPOT_PX = 20;

interface Click {
  control: Element;
  x: number;
  y: number;
  atMs: number;
}

/**
 * Many people double-click whatever they press. When the first click opens, closes or turns a page, the second would
 * press what has come to lie there: close the dialog that has just opened, or sell something. It is dropped.
 */
export function dropStrayClicks(): () => void {
  let last: Click | undefined;
  const onClick = (event: MouseEvent) => {
    // Keyboards and screen readers click without a pointer.
    if (event.detail === 0 || !(event.target instanceof Element)) return;
    if (event.detail > 1 && last && isStray(event, last)) {
      event.preventDefault();
      event.stopImmediatePropagation();
      return;
    }
    last = { control: controlOf(event.target), x: event.clientX, y: event.clientY, atMs: event.timeStamp };
  };
  // Its press would select the texts around, up to the whole page.
  const onPress = (event: MouseEvent) => {
    if (event.detail > 1 && last && isStray(event, last)) event.preventDefault();
  };
  window.addEventListener("click", onClick, { capture: true });
  window.addEventListener("mousedown", onPress, { capture: true });
  return () => {
    window.removeEventListener("click", onClick, { capture: true });
    window.removeEventListener("mousedown", onPress, { capture: true });
  };
}

function isStray({ clientX, clientY, timeStamp, target }: MouseEvent, last: Click): boolean {
  const isSecond = timeStamp - last.atMs < SECOND_CLICK_MS;
  const isSameSpot = Math.hypot(clientX - last.x, clientY - last.y) < SAME_SPOT_PX;
  if (!isSecond || !isSameSpot || last.control.contains(target as Element)) return false;
  // Between two keys of a keypad, a finger may press one and then the other.
  const there = document.elementFromPoint(last.x, last.y);
  return !there || !last.control.contains(there);
}

const controlOf = (element: Element): Element => element.closest("button, a, label, [role], [tabindex]") ?? element;
