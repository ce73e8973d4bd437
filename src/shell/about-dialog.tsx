/*
 * Shows the about dialog: a link to the website, the cash register id and the build id. The open
 * state lives with the parent, which passes `visible` and closes through `onDismiss`. The body
 * reads the id when it mounts and again after each settings save, so an open dialog follows a
 * change.
 */
import { use, useEffect, useState } from "react";
import { Linking, View } from "react-native";
import { LocaleContext } from "../i18n/providers";
import { APP_BUILD_ID } from "../platform/build-info";
import { getDeployment } from "../platform/deployment";
import { getTseSettings } from "../storage/settings/tse";
import { onSettingsSaved } from "../storage/settings-store";
import { Text, useAppTheme } from "../widgets/kit";
import { PosDialog } from "../widgets/pos-dialog";

export function AboutDialog({ visible, onDismiss }: { visible: boolean; onDismiss: () => void }) {
  const { t } = use(LocaleContext);
  const body = <AboutBody />;
  return (
    <PosDialog
      visible={visible}
      onDismiss={onDismiss}
      title={t("about.title")}
      titleIcon="information-outline"
      testID="dialog-about"
      maxWidth={({ portrait }) => (portrait ? 380 : 460)}
    >
      {body}
    </PosDialog>
  );
}

/**
 * An id that can't be read and one made of blanks both end as an empty string, which the body
 * shows as a dash. So the dialog still opens where reading the settings throws.
 */
function readCashRegisterId(): string {
  try {
    return getTseSettings().cashRegisterId.trim();
  } catch {
    return "";
  }
}

/** Mounted with each opening, so the serial is always read afresh. */
function AboutBody() {
  const { colors } = useAppTheme();
  const { t } = use(LocaleContext);
  const [cashRegisterId, setCashRegisterId] = useState(readCashRegisterId);
  useEffect(() => onSettingsSaved(() => setCashRegisterId(readCashRegisterId())), []);

  const { websiteUrl } = getDeployment();
  const openWebsite = () => {
    // A link that can't be opened rejects; without the catch this would surface as an unhandled
    // rejection, which the crash reporter listens for.
    Linking.openURL(websiteUrl).catch(() => {});
  };
  return (
    <View style={{ gap: 8 }}>
      <Text variant="bodyMedium">
        {t("about.websiteLead")}{" "}
        <Text
          variant="bodyMedium"
          role="link"
          onPress={openWebsite}
          testID="about-website-link"
          style={{ color: colors.primary, textDecorationLine: "underline" }}
        >
          {t("about.websiteUrl", websiteUrl)}
        </Text>
      </Text>
      <Text variant="bodyMedium" selectable testID="about-cash-register-id">
        {t("about.cashRegisterId", { id: cashRegisterId || "—" })}
      </Text>
      <Text variant="bodyMedium" selectable testID="about-build-id">
        {t("about.buildId", { id: APP_BUILD_ID })}
      </Text>
    </View>
  );
}
