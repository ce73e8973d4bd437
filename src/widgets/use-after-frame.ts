import { useEffect, useState } from "react";

/**
 * The value, but a new one only once the frame with everything else it brought is on its way: for what the user
 * doesn't wait for. Null comes at once.
 */
export function useAfterFrame<Value>(value: Value | null): Value | null {
  const [shown, setShown] = useState(value);
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout>;
    const frame = requestAnimationFrame(() => {
      timer = setTimeout(() => setShown(value));
    });
    return () => {
      cancelAnimationFrame(frame);
      clearTimeout(timer);
    };
  }, [value]);
  return value && shown;
}
