/*
 * Shows a notice for a part that is not set up, either alone or in a dialog behind an app bar
 * icon. Whether the dialog is open is local to the icon, and its way to the settings is optional.
 * The notice is fixed German text, while the title comes from the caller.
 */
import { useState } from "react";
import { StyleSheet, View } from "react-native";
import { navigateToSettings } from "./admin-gate";
import type { SettingsSectionId } from "./settings/sections";
import { Icon, type IconName, Text, useAppTheme } from "./widgets/kit";
import { PosAppBarAction } from "./widgets/pos-app-bar-action";
import { PosDialog } from "./widgets/pos-dialog";

/** Stands where a part of the till is still missing, and says so. */
export function NotSetUp() {
  const { colors } = useAppTheme();
  return (
    <View style={styles.notice}>
      <Icon name="information-outline" size={24} color={colors.onSurfaceVariant} />
      <Text variant="bodyLarge" style={{ color: colors.onSurfaceVariant, flexShrink: 1 }}>
        Dieser Bereich ist noch nicht eingerichtet.
      </Text>
    </View>
  );
}

/**
 * The title is both the icon's spoken label and the dialog's heading. The test id names the icon
 * and, with "dialog-" in front, the dialog.
 */
export interface NotSetUpActionProps {
  icon: IconName;
  title: string;
  testID: string;
  /**
   * Without a section the dialog gets no settings handler.
   */
  section?: SettingsSectionId;
}

/** An icon of the app bar whose dialog holds only the notice. */
export function NotSetUpAction({ icon, title, testID, section }: NotSetUpActionProps) {
  const { colors } = useAppTheme();
  const [isOpen, setIsOpen] = useState(false);
  const close = () => setIsOpen(false);
  const openSettings = () => {
    // Closed first: a covered screen stays mounted, so the dialog would still be open on coming
    // back.
    close();
    navigateToSettings(section);
  };
  const body = <NotSetUp />;
  return (
    <>
      <PosAppBarAction
        icon={icon}
        color={colors.onSurfaceVariant}
        accessibilityLabel={title}
        testID={testID}
        onPress={() => setIsOpen(true)}
      />
      <PosDialog
        visible={isOpen}
        onDismiss={close}
        title={title}
        titleIcon={icon}
        testID={`dialog-${testID}`}
        maxWidth={420}
        onSettingsPress={section && openSettings}
        horizontal={body}
        vertical={body}
        horizontalSmall={body}
        verticalSmall={body}
      />
    </>
  );
}

const styles = StyleSheet.create({
  notice: { flexDirection: "row", alignItems: "center", gap: 12, paddingVertical: 8 },
});
