import { use } from "react";
import { LocaleContext } from "../../i18n/providers";
import { NotSetUpAction } from "../../shell/widgets/not-set-up";

export function CustomerDisplayAction() {
  const { t } = use(LocaleContext);
  return (
    <NotSetUpAction
      icon="monitor"
      title={t("pos.customerDisplay")}
      testID="pos-customer-display"
      section="customerdisplay"
    />
  );
}
