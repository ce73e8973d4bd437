import { NotSetUp } from "../not-set-up";
import { SettingsFormScroll } from "../widgets/settings-form-scroll";

export function UiSettingsForm() {
  return (
    <SettingsFormScroll>
      <NotSetUp />
    </SettingsFormScroll>
  );
}
