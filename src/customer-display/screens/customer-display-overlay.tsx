/** What customers see on a till that serves as their display. Nothing yet: no screen can switch that mode on. */
export function CustomerDisplayOverlay() {
  return null;
}
