/*
 * Shows how many receipts were refused and explains the first few by id and message; with no
 * refusals it renders nothing.
 */
import { use } from "react";
import { LocaleContext } from "../../i18n/providers";
import { FormCard } from "../../widgets/form-card";
import { FormHeading } from "../../widgets/form-heading";
import type { ReceiptRefusal } from "../status";
import { ErrorText } from "./error-text";

/** What is wrong with the first ones is mostly wrong with all. */
const SHOWN = 5;

/**
 * The title counts the full list, so 12 refusals give a title with 12 above five lines.
 * `receiptId` is the React key and has to be unique among the lines shown.
 */
export function RefusedReceipts({ refusals }: { refusals: readonly ReceiptRefusal[] }) {
  const { t } = use(LocaleContext);
  if (refusals.length === 0) return null;
  return (
    <FormCard testID="tse-refused-receipts">
      <FormHeading isGroup title={t("tse.refusedReceipts", { count: refusals.length })} />
      {refusals.slice(0, SHOWN).map(({ receiptId, message }) => (
        <ErrorText key={receiptId} text={`${receiptId}: ${message}`} />
      ))}
    </FormCard>
  );
}
