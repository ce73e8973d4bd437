import { NotSetUp } from "../not-set-up";
import { SettingsFormScroll } from "../widgets/settings-form-scroll";

export function BaseInfoSettingsForm() {
  return (
    <SettingsFormScroll>
      <NotSetUp />
    </SettingsFormScroll>
  );
}
