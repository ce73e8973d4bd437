import { use, useEffect, useState } from "react";
import { LocaleContext } from "../../i18n/providers";
import { getBaseInfoSettings } from "../../storage/settings/base-info";
import { useAppStore } from "../../widgets/use-app-store";
import { formatClockDate, formatClockTime } from "./clock-texts";

export function Logo() {
  return <img className="logo" src="./icon.svg" alt="" />;
}

/** The shop as its customers know it. */
export function useBrandName(): string {
  const { t } = use(LocaleContext);
  const { locationName, company } = getBaseInfoSettings();
  return (locationName || company).trim() || t("pos.appName");
}

/** Tells the staff, and nobody else, that the display no longer hears from the till. */
export function ConnectionChip() {
  const isConnected = useAppStore(({ sync }) => sync.sse.connected);
  return <span className={isConnected ? "connection" : "lost connection"} />;
}

export function Clock() {
  const { locale } = use(LocaleContext);
  const now = useNow();
  return (
    <div className="clock">
      <div className="time">{formatClockTime(now, locale)}</div>
      <div className="date">{formatClockDate(now, locale)}</div>
    </div>
  );
}

/** Changes with the second, so that none is skipped. */
function useNow(): Date {
  const [now, setNow] = useState(() => new Date());
  useEffect(() => {
    const timer = setTimeout(() => setNow(new Date()), 1000 - now.getMilliseconds());
    return () => clearTimeout(timer);
  }, [now]);
  return now;
}
