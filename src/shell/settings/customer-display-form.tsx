/*
 * Fills its settings section with one scrolling column that holds only the not-set-up notice,
 * whatever props the caller passes in.
 */
import { NotSetUp } from "../not-set-up";
import { SettingsFormScroll } from "../widgets/settings-form-scroll";
import type { SettingsSectionId } from "./sections";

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
