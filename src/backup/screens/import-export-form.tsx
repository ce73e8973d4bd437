import { NotSetUp } from "../../shell/widgets/not-set-up";
import { SettingsFormScroll } from "../../shell/widgets/settings-form-scroll";
import { S3BackupSection } from "./s3-backup-section";

export function ImportExportForm() {
  return (
    <SettingsFormScroll>
      <NotSetUp />
      <S3BackupSection />
    </SettingsFormScroll>
  );
}
