/*
 * Shows whether this device can reach its sync server, and lets somebody turn it into a customer
 * display. The form works out isReady once: it selects either the address or the way to the sync
 * settings, and it enables the button in Activation. From there a press opens the question, and
 * only its confirmation changes the mode. Failures come back as a message in the same card.
 */
import { use, useState } from "react";
import { StyleSheet, View } from "react-native";
import { errorMessage } from "../../base/values";
import { LocaleContext } from "../../i18n/providers";
import { getSyncSettings, isSyncConfigured } from "../../storage/settings/sync";
import { navigateToSettings } from "../../widgets/admin-gate";
import { FormCard } from "../../widgets/form-card";
import { FormHeading } from "../../widgets/form-heading";
import { Button, Text, useAppTheme } from "../../widgets/kit";
import { SettingsFormScroll } from "../../widgets/settings-form-scroll";
import type { SettingsSectionId } from "../../widgets/settings-sections";
import { useAppStore } from "../../widgets/use-app-store";
import { useMessage } from "../../widgets/use-message";
import { enterCustomerDisplayMode } from "../service";
import { ConfirmBox } from "./confirm-box";
import { enterFullScreen } from "./full-screen";

export interface CustomerDisplaySettingsFormProps {
  /** Shows another section of the same page. */
  onSelectSection?: (section: SettingsSectionId) => void;
}

/**
 * Without a handler from its parent, the button for the sync settings navigates there by itself.
 */
export function CustomerDisplaySettingsForm({
  onSelectSection = navigateToSettings,
}: CustomerDisplaySettingsFormProps) {
  const { t } = use(LocaleContext);
  const { colors } = useAppTheme();
  // Only a fallback for the text below: the stored host and port win, and each is replaced on its
  // own when it is empty.
  const { host, port } = useAppStore(({ sync }) => sync);
  const { synchost, syncport } = getSyncSettings();
  // A plain call like the one above, not a hook: a changed setting shows at the next render, and
  // doesn't cause one.
  const isReady = isSyncConfigured();
  return (
    <SettingsFormScroll>
      <FormHeading title={t("customerDisplay.settingsTitle")} description={t("customerDisplay.settingsDescription")} />
      <FormCard>
        <FormHeading isGroup title={t("customerDisplay.syncSectionTitle")} />
        {isReady ? (
          <Text variant="bodyMedium" style={{ color: colors.primary }}>
            {t("customerDisplay.syncReady", { host: synchost || host, port: syncport || port })}
          </Text>
        ) : (
          <>
            <Text variant="bodyMedium" style={{ color: colors.error }}>
              {t("customerDisplay.syncMissing")}
            </Text>
            <Button
              mode="contained-tonal"
              icon="cloud-sync"
              onPress={() => onSelectSection("sync")}
              style={styles.button}
              testID="display-open-sync"
            >
              {t("customerDisplay.openSyncSettings")}
            </Button>
          </>
        )}
      </FormCard>
      <FormCard>
        <FormHeading
          isGroup
          title={t("customerDisplay.activateSectionTitle")}
          description={t("customerDisplay.activateDescription")}
        />
        <Activation isReady={isReady} />
      </FormCard>
    </SettingsFormScroll>
  );
}

/** There is no way back on this device, hence the question. */
function Activation({ isReady }: { isReady: boolean }) {
  const { t } = use(LocaleContext);
  const [isConfirming, setConfirming] = useState(false);
  // The snackbar is rendered outside the switch between button and question, so a failure can be
  // read while the question is still open.
  const [showMessage, snackbar] = useMessage();
  const activate = () => {
    try {
      // The mode comes first: if it can't be entered, the device doesn't go to full screen, and
      // the question stays open for another try. Both run directly in the press, since browsers
      // grant full screen only in answer to a user's action.
      enterCustomerDisplayMode();
      enterFullScreen();
      setConfirming(false);
    } catch (error) {
      showMessage(errorMessage(error, t("customerDisplay.activateFailed")));
    }
  };
  return (
    <>
      {isConfirming ? (
        <ConfirmBox
          title={t("customerDisplay.activateConfirmTitle")}
          text={t("customerDisplay.activateConfirmBody")}
          confirmLabel={t("customerDisplay.activateConfirmAction")}
          onConfirm={activate}
          onCancel={() => setConfirming(false)}
          testID="display-activate-confirm"
        />
      ) : (
        <View style={styles.button}>
          <Button
            mode="contained"
            icon="monitor"
            disabled={!isReady}
            onPress={() => setConfirming(true)}
            testID="display-activate"
          >
            {t("customerDisplay.activateButton")}
          </Button>
        </View>
      )}
      {snackbar}
    </>
  );
}

/**
 * Keeps a button as wide as its content; children of a column are stretched by default.
 */
const styles = StyleSheet.create({ button: { alignSelf: "flex-start" } });
