/*
 * Draws one line of the receipt for customers: picture, name, quantity with price, and the total.
 * A rebate adds the old price, the percentage and the gross amount, and a line without a price
 * shows question marks. A line that has just changed also gets a flash.
 */
import { use, useState } from "react";
import placeholderUrl from "../../assets/product-placeholder.svg";
import { formatMoney } from "../../i18n";
import { LocaleContext } from "../../i18n/providers";
import type { ReceiptLineFlash } from "../../receipt/line-flash";
import { resolveLineImageUri } from "../../receipt/receipt-line-item";
import type { CustomerDisplayLineSnapshot } from "../../storage/app-state";
import { Icon } from "../../widgets/kit";

export interface CustomerDisplayReceiptRowProps {
  item: CustomerDisplayLineSnapshot;
  currency: string;
  /** Given to the line that has just changed. */
  flashKind?: ReceiptLineFlash["kind"];
  /**
   * Used as the key of the flash element: a new token replaces the element, so its animation
   * starts again even if the kind stays the same.
   */
  flashToken?: number;
}

export function CustomerDisplayReceiptRow({ item, currency, flashKind, flashToken }: CustomerDisplayReceiptRowProps) {
  const { t } = use(LocaleContext);
  const { name, qty, unitPrice, basePrice, rebatePct, grossTotal, total } = item;
  const money = (amount: number | null) => formatMoney(amount ?? 0, { currency });
  // With basePrice 5, unitPrice 4.5 and a rebate of 10 the row reads 5 → 4.5. An unknown price
  // rules this out, whatever the rebate.
  const isReduced = unitPrice !== null && rebatePct > 0;
  return (
    <div className="row" data-line={item.id}>
      {flashKind && <div key={flashToken} className={`flash ${flashKind}`} />}
      <Thumbnail key={`${item.productId} ${item.imghash}`} item={item} />
      <div className="description">
        <div className="name">{name}</div>
        <div className="quantity">
          {qty} ×{" "}
          {unitPrice === null ? "?" : isReduced ? `${money(basePrice)} → ${money(unitPrice)}` : money(unitPrice)}
          {isReduced && <span className="rebate">{t("receipt.rebatePct", { pct: rebatePct })}</span>}
        </div>
      </div>
      <div className="amounts">
        {isReduced && <div className="gross">{money(grossTotal)}</div>}
        <div className={total !== null && total < 0 ? "negative total" : "total"}>
          {unitPrice === null ? "?" : money(total)}
        </div>
      </div>
    </div>
  );
}

/**
 * Tries the product's own picture first, then the placeholder for a line with a product, and last
 * a package icon for a line without one.
 */
function Thumbnail({ item }: { item: CustomerDisplayLineSnapshot }) {
  // Remembers a picture that didn't load, so it isn't tried on every render. The key given by the
  // row resets this when the product or its picture changes.
  const [hasFailed, setHasFailed] = useState(false);
  const uri = hasFailed ? null : resolveLineImageUri({ ...item, imghash: item.imghash ?? "" });
  if (uri) return <img className="thumbnail" src={uri} alt="" onError={() => setHasFailed(true)} />;
  if (item.productId) return <img className="missing thumbnail" src={placeholderUrl} alt="" />;
  return (
    <div className="missing thumbnail">
      <Icon name="package-variant" size={30} />
    </div>
  );
}
