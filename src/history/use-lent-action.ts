import { useEffect, useRef, useState } from "react";
import type { BindPanelAction } from "../tiles/panel-actions";

/**
 * Lends an action of this panel to the fog or the paper over the catalog; null takes it back. Answers whether a finger
 * is on them: the panel's own tile then looks pressed, too.
 */
export function useLentAction(bind: BindPanelAction, onPress: (() => void) | null): boolean {
  const [isHeld, setIsHeld] = useState(false);
  const latest = useRef(onPress);
  useEffect(() => {
    latest.current = onPress;
  });
  const isLent = onPress !== null;
  useEffect(() => {
    if (!isLent) return;
    const owner = {};
    bind(
      {
        onPress: () => latest.current?.(),
        onPressIn: () => setIsHeld(true),
        onPressOut: () => requestAnimationFrame(() => setIsHeld(false)),
      },
      owner,
    );
    return () => {
      bind(null, owner);
      setIsHeld(false);
    };
  }, [bind, isLent]);
  return isHeld;
}
