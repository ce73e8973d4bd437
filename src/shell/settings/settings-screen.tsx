/*
 * Shows the settings page: a bar, the section menu and the form of the chosen section. sectionId
 * says which form is meant, and isMenuOpen which of the two a narrow window shows. Menu presses
 * and the forms' onSelectSection go through switchTo, the bar's back button through goBack, and
 * the leave guard may hold either up with its question. A section newly requested by the route is
 * taken over while rendering.
 */
import { type ComponentType, use, useState } from "react";
import { StyleSheet, View } from "react-native";
import { EmailSettingsForm } from "../../backup/screens/email-settings-form";
import { ImportExportForm } from "../../backup/screens/import-export-form";
import {
  CustomerDisplaySettingsForm,
  type CustomerDisplaySettingsFormProps,
} from "../../customer-display/screens/settings-form";
import { LocaleContext } from "../../i18n/providers";
import { SumUpSettingsForm } from "../../payments/screens/settings-form";
import { useStackedLayout } from "../../pos/main-view";
import { PrinterSettingsForm } from "../../printing/screens/settings-form";
import { SyncSettingsForm } from "../../sync/screens/settings-form";
import { TseSettingsForm } from "../../tse/screens/settings-form";
import { ScreenBar } from "../../widgets/app-bar";
import { useAppTheme } from "../../widgets/kit";
import { SETTINGS_SECTIONS, type SettingsSectionId } from "../../widgets/settings-sections";
import type { ScreenProps } from "../navigation";
import { AdminSettingsForm } from "./admin-form";
import { BaseInfoSettingsForm } from "./base-info-form";
import { SettingsDrawer } from "./settings-drawer";
import { UiSettingsForm } from "./ui-form";
import { useLeaveGuard } from "./use-leave-guard";

/**
 * The Record type demands a form for each section id. Forms that declare no props fit too.
 */
const FORMS: Record<SettingsSectionId, ComponentType<CustomerDisplaySettingsFormProps>> = {
  baseinfo: BaseInfoSettingsForm,
  admin: AdminSettingsForm,
  email: EmailSettingsForm,
  sync: SyncSettingsForm,
  printer: PrinterSettingsForm,
  sumup: SumUpSettingsForm,
  tse: TseSettingsForm,
  ui: UiSettingsForm,
  customerdisplay: CustomerDisplaySettingsForm,
  importexport: ImportExportForm,
};

/** Wide windows show menu and section side by side, narrow upright ones either of them. */
export function SettingsScreen({ navigation, route }: ScreenProps) {
  const { colors } = useAppTheme();
  const { t } = use(LocaleContext);
  const requested = String(route.params.section ?? "");
  const [lastRequested, setLastRequested] = useState(requested);
  const [sectionId, setSectionId] = useState(requested || "baseinfo");
  // Without a requested section a narrow window starts at the menu; with one, such as "printer",
  // it starts at that form.
  const [isMenuOpen, setIsMenuOpen] = useState(requested === "");
  const isNarrow = useStackedLayout();
  const [wasNarrow, setWasNarrow] = useState(isNarrow);
  const [tryToLeave, leaveQuestion] = useLeaveGuard(navigation);

  const select = (id: string) => {
    setSectionId(id);
    setIsMenuOpen(false);
  };
  // State is set during rendering here, so React renders again before it goes on to the children,
  // and storing the new width ends the repetition. After a change of width the form is in view,
  // not the menu alone.
  if (isNarrow !== wasNarrow) {
    setWasNarrow(isNarrow);
    setIsMenuOpen(false);
  }
  if (requested !== lastRequested) {
    setLastRequested(requested);
    // An empty request leaves the chosen section as it is.
    if (requested) select(requested);
  }

  const section = SETTINGS_SECTIONS.find(({ id }) => id === sectionId);
  // An id that no section has falls back to the base info form, while the title stays the general
  // one.
  const Form = FORMS[section?.id ?? "baseinfo"];
  const isMenuAlone = isNarrow && isMenuOpen;
  const isFormAlone = isNarrow && !isMenuOpen;
  const goBack = () => {
    // In a narrow window opened for "printer", the first press opens the menu and the second
    // leaves the screen. Side by side, the first press leaves.
    if (isFormAlone) setIsMenuOpen(true);
    else navigation.goBack();
  };
  const switchTo = (id: string) => {
    // The section already chosen keeps its form, so there is nothing to ask; in a narrow window
    // this just closes the menu.
    if (id === section?.id) select(id);
    else tryToLeave(() => select(id));
  };

  return (
    <View style={[styles.screen, { backgroundColor: colors.background }]} testID="settings-screen">
      <ScreenBar
        title={t(isFormAlone && section ? section.labelKey : "settings.title")}
        onBack={() => tryToLeave(goBack)}
        backTestID="settings-back"
      />
      <View style={styles.body}>
        {!isFormAlone && (
          <View style={isNarrow ? styles.fill : [styles.drawer, { borderRightColor: colors.outlineVariant }]}>
            <SettingsDrawer
              activeSection={sectionId}
              onSelect={switchTo}
              showHeading={!isNarrow}
              highlightActive={!isNarrow}
            />
          </View>
        )}
        {!isMenuAlone && (
          <View role="main" style={styles.fill}>
            <Form key={section?.id} onSelectSection={switchTo} />
          </View>
        )}
      </View>
      {leaveQuestion}
    </View>
  );
}

const styles = StyleSheet.create({
  screen: { flex: 1 },
  body: { flex: 1, flexDirection: "row", minHeight: 0 },
  drawer: { width: 240, borderRightWidth: StyleSheet.hairlineWidth },
  fill: { flex: 1, minWidth: 0 },
});
