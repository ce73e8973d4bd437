/*
 * Turns a label printer's status into a short translated text and a matching colour. Both look at
 * the same things in the same order: switched off, connecting, then connection and faults.
 */
import type { t as translate } from "../../i18n";
import type { ZplPrinterStatus } from "../../storage/app-store";
import type { ThemeColors } from "../../theme/kit-theme";
import { STATUS_WARNING_COLOR } from "../../theme/palettes";

/**
 * The first match is shown. Overheating has no entry: such a printer is connected but not online,
 * so its text comes from `lastError`.
 */
const FAULTS = [
  ["headOpen", "printerStatus.zplHeadOpen"],
  ["paperOut", "printerStatus.zplPaperOut"],
  ["ribbonOut", "printerStatus.zplRibbonOut"],
  ["paused", "printerStatus.zplPaused"],
] as const;

export function formatZplLiveStatus(status: ZplPrinterStatus | null | undefined, t: typeof translate): string {
  if (!status || status.enabled === false) return t("printerStatus.zplDisabled");
  if (status.phase === "connecting") return t("printerStatus.connecting");
  const failure = () => status.lastError || t("printerStatus.offline");
  if (!status.connected) return status.phase === "error" ? failure() : t("printerStatus.disconnected");
  const fault = FAULTS.find(([field]) => status[field]);
  if (fault) return t(fault[1]);
  return status.online ? t("printerStatus.online") : failure();
}

export function zplStatusColor(
  status: ZplPrinterStatus | null | undefined,
  { colors }: { colors: Pick<ThemeColors, "onSurfaceVariant" | "primary" | "error"> },
): string {
  if (!status || status.enabled === false) return colors.onSurfaceVariant;
  if (status.phase === "connecting") return STATUS_WARNING_COLOR;
  // A printer that is connected but has a fault gets the error colour, just like one that can't be
  // reached.
  return status.connected && status.online ? colors.primary : colors.error;
}
