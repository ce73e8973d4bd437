import { use } from "react";
import { LocaleContext } from "../../i18n/providers";
import { NotSetUpAction } from "../../shell/widgets/not-set-up";

export function BackupStatusAction() {
  const { t } = use(LocaleContext);
  return <NotSetUpAction icon="backup-restore" title={t("pos.backups")} testID="pos-backups" section="importexport" />;
}
