/*
 * Fills the display with the shop's name, a clock and its goods in up to two moving rows. The hook
 * supplies goods and card sizes, and both rows get the same sizes and currency. They move in
 * opposite directions at different speeds.
 */
import { use } from "react";
import { LocaleContext } from "../../i18n/providers";
import { resolveReceiptCurrency } from "../../sales/receipt-lifecycle";
import { Clock, ConnectionChip, Logo, useBrandName } from "./header-parts";
import { MarqueeRow } from "./marquee-row";
import { useIdleMarquee } from "./use-idle-marquee";
import "./idle-view.css";

/** Between customers: the time, and the shop's goods. */
export function IdleView() {
  const { t } = use(LocaleContext);
  const brandName = useBrandName();
  // The flag for two rows is dropped, because a row without items renders nothing by itself.
  const { topItems, bottomItems, twoRows: _, ...sizes } = useIdleMarquee();
  const row = { ...sizes, currency: resolveReceiptCurrency() };
  return (
    <div className="idle-view" data-testid="display-idle">
      <div className="top">
        <Logo />
        <div className="brand">{brandName}</div>
        <ConnectionChip />
      </div>
      <Clock />
      <div className="showcase">
        {topItems.length === 0 && (
          <div className="waiting">
            <Logo />
            {t("customerDisplay.waitingForCatalog")}
          </div>
        )}
        <MarqueeRow {...row} items={topItems} speed={46} />
        <MarqueeRow {...row} items={bottomItems} direction="right" speed={38} />
      </div>
    </div>
  );
}
