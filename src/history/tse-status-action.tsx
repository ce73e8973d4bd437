/*
 * Fills the shared NotSetUpAction for the TSE and adds a notice, given here in both languages
 * instead of by a catalog key.
 */
import { use } from "react";
import { LocaleContext } from "../i18n/providers";
import { NotSetUpAction } from "../shell/widgets/not-set-up";

export function TseStatusAction() {
  const { t } = use(LocaleContext);
  return (
    <NotSetUpAction
      icon="shield-outline"
      title={t("tseStatus.title")}
      notice={{
        de: "Ob die TSE signiert, steht in den Einstellungen.",
        en: "The settings show whether the TSE signs.",
      }}
      testID="pos-tse-status"
      section="tse"
      dialogName="tse"
    />
  );
}
