/*
 * Fills the shared NotSetUpAction with the icon, title and section for sync; it keeps no state of
 * its own.
 */
import { use } from "react";
import { LocaleContext } from "../i18n/providers";
import { NotSetUpAction } from "../shell/widgets/not-set-up";

export function SyncStatusAction() {
  const { t } = use(LocaleContext);
  return (
    <NotSetUpAction
      icon="cloud-off-outline"
      title={t("syncStatus.title")}
      testID="pos-sync-status"
      section="sync"
      dialogName="sync"
    />
  );
}
