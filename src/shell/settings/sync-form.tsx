/*
 * Renders only the not-set-up notice inside the usual scrolling settings column.
 */
import { NotSetUp } from "../not-set-up";
import { SettingsFormScroll } from "../widgets/settings-form-scroll";

export function SyncSettingsForm() {
  return (
    <SettingsFormScroll>
      <NotSetUp />
    </SettingsFormScroll>
  );
}
