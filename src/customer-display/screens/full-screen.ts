import { useEffect } from "react";

/** Browsers allow it only within a press. */
export function enterFullScreen(): void {
  // Refused, for example inside another page's frame: the display then fills the window.
  document.documentElement.requestFullscreen?.().catch(() => {});
}

/** After a restart nobody has pressed anything yet: the first tap makes up for it. Ends with the caller. */
export function useFullScreen(): void {
  useEffect(() => {
    const enterOnce = () => {
      if (!document.fullscreenElement) enterFullScreen();
    };
    document.addEventListener("click", enterOnce, { capture: true, once: true });
    return () => {
      document.removeEventListener("click", enterOnce, { capture: true });
      if (document.fullscreenElement) document.exitFullscreen().catch(() => {});
    };
  }, []);
}
