/*
 * Shows a settings section that holds nothing but the not-set-up notice.
 */
import { NotSetUp } from "../not-set-up";
import { SettingsFormScroll } from "../widgets/settings-form-scroll";

export function ImportExportForm() {
  return (
    <SettingsFormScroll>
      <NotSetUp />
    </SettingsFormScroll>
  );
}
