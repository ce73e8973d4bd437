import type { SettingsSectionId } from "../../shell/links/settings-sections";
import { NotSetUp } from "../../shell/widgets/not-set-up";
import { SettingsFormScroll } from "../../shell/widgets/settings-form-scroll";

export interface CustomerDisplaySettingsFormProps {
  /** Shows another section of the same page. */
  onSelectSection?: (section: SettingsSectionId) => void;
}

export function CustomerDisplaySettingsForm(_props: CustomerDisplaySettingsFormProps) {
  return (
    <SettingsFormScroll>
      <NotSetUp />
    </SettingsFormScroll>
  );
}
