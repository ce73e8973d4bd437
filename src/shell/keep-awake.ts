/** Keeps the device's screen on; the browser takes the lock away whenever the page is hidden. */
export function keepScreenAwake(): () => void {
  let lock: WakeLockSentinel | undefined;
  let isOver = false;

  const request = async () => {
    if (isOver || document.visibilityState !== "visible") return;
    try {
      lock = await navigator.wakeLock?.request("screen");
      if (isOver) await lock?.release();
    } catch {
      // Refused, for example on an empty battery: the screen then follows the device's settings.
    }
  };
  document.addEventListener("visibilitychange", request);
  void request();

  return () => {
    isOver = true;
    document.removeEventListener("visibilitychange", request);
    lock?.release().catch(() => {});
  };
}
