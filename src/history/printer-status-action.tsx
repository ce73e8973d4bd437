/*
 * Draws the printer's button as a NotSetUpAction that names the "printer" section.
 */
import { use } from "react";
import { LocaleContext } from "../i18n/providers";
import { NotSetUpAction } from "../shell/widgets/not-set-up";

export function PrinterStatusAction() {
  const { t } = use(LocaleContext);
  return <NotSetUpAction icon="printer" title={t("printerStatus.title")} testID="pos-printer" section="printer" />;
}
