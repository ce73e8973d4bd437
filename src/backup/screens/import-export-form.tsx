import { NotSetUp } from "../../shell/widgets/not-set-up";
import { SettingsFormScroll } from "../../shell/widgets/settings-form-scroll";

export function ImportExportForm() {
  return (
    <SettingsFormScroll>
      <NotSetUp />
    </SettingsFormScroll>
  );
}
