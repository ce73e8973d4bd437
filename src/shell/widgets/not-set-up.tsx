import { type ReactNode, use, useEffect, useState } from "react";
import { StyleSheet, View } from "react-native";
import { LocaleContext } from "../../i18n/providers";
import { navigateToSettings } from "../links/admin-gate";
import type { SettingsSectionId } from "../links/settings-sections";
import { onStatusDialogOpen, type StatusDialogName } from "../links/status-dialogs";
import { Icon, type IconName, Text, useAppTheme } from "./kit";
import { PosAppBarAction } from "./pos-app-bar-action";
import { PosDialog } from "./pos-dialog";

/** Not in the catalogs: it goes with the last missing part. */
const NOTICE = { de: "Dieser Bereich ist noch nicht eingerichtet.", en: "This area is not set up yet." };

/** Stands where a part of the till is still missing, and says so. */
export function NotSetUp({ notice = NOTICE }: { notice?: typeof NOTICE }) {
  const { colors } = useAppTheme();
  const { locale } = use(LocaleContext);
  return (
    <View style={styles.notice}>
      <Icon name="information-outline" size={24} color={colors.onSurfaceVariant} />
      <Text variant="bodyLarge" style={{ color: colors.onSurfaceVariant, flexShrink: 1 }}>
        {locale === "de" ? notice.de : notice.en}
      </Text>
    </View>
  );
}

export interface NotSetUpActionProps {
  icon: IconName;
  title: string;
  /** Where the plain notice would say too much. */
  notice?: typeof NOTICE;
  testID: string;
  section?: SettingsSectionId;
  /** By which other screens ask for the dialog. */
  dialogName?: StatusDialogName;
  /** Below the notice; given a way to close the dialog. */
  renderActions?: (close: () => void) => ReactNode;
}

/** An icon of the app bar whose dialog holds only the notice. */
export function NotSetUpAction({
  icon,
  title,
  notice,
  testID,
  section,
  dialogName,
  renderActions,
}: NotSetUpActionProps) {
  const { colors } = useAppTheme();
  const [isOpen, setIsOpen] = useState(false);
  const close = () => setIsOpen(false);
  const openSettings = () => {
    close();
    navigateToSettings(section);
  };
  useEffect(
    () =>
      onStatusDialogOpen((name) => {
        if (name === dialogName) setIsOpen(true);
      }),
    [dialogName],
  );
  const body = (
    <>
      <NotSetUp notice={notice} />
      {renderActions?.(close)}
    </>
  );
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
      >
        {body}
      </PosDialog>
    </>
  );
}

const styles = StyleSheet.create({
  notice: { flexDirection: "row", alignItems: "center", gap: 12, paddingVertical: 8 },
});
