import { NotSetUp } from "../../shell/widgets/not-set-up";
import { SettingsFormScroll } from "../../shell/widgets/settings-form-scroll";

export function SyncSettingsForm() {
  return (
    <SettingsFormScroll>
      <NotSetUp />
    </SettingsFormScroll>
  );
}
