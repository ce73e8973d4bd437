import type { t as translate } from ".";

const UNITS = [
  { seconds: 86_400, name: "day" },
  { seconds: 3_600, name: "hour" },
  { seconds: 60, name: "minute" },
] as const;

/** How long ago something was, by a time text or milliseconds; a time to come counts as now. */
export function formatTimeAgo(
  t: typeof translate,
  time: string | number | null | undefined,
  now: number = Date.now(),
): string {
  const timeMs = typeof time === "number" ? time : Date.parse(time ?? "");
  if (!timeMs) return "—";
  const seconds = Math.max(0, Math.floor((now - timeMs) / 1000));
  const unit = UNITS.find((each) => seconds >= each.seconds);
  if (!unit) return t("sumup.readerStatus.justNow");
  const count = Math.floor(seconds / unit.seconds);
  return t(`sumup.readerStatus.${unit.name}${count === 1 ? "" : "s"}Ago`, { count });
}

/** Without leading parts that are 0. */
export function formatDuration(durationMs: number): string {
  if (durationMs < 0) return "—";
  const seconds = Math.floor(durationMs / 1000);
  const [hours, minutes] = [Math.floor(seconds / 3600), Math.floor((seconds % 3600) / 60)];
  if (hours > 0) return `${hours}h ${minutes}m ${seconds % 60}s`;
  return minutes > 0 ? `${minutes}m ${seconds % 60}s` : `${seconds}s`;
}
