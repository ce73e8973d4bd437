/*
 * Puts a monitor icon in the bar whose colour sums up the state of the customer display, and opens
 * a dialog to control it. The left column switches the display and reports on the sync server; the
 * right one picks a target and sends remote commands. Opening the dialog fetches the list of
 * targets anew. The columns read the app store themselves, so only the exit command and its
 * progress are handled by the outer component.
 */
import { use, useState } from "react";
import { StyleSheet, View } from "react-native";
import { errorMessage } from "../../base/values";
import { LocaleContext } from "../../i18n/providers";
import type { AppState } from "../../storage/app-state";
import { ErrorText } from "../../widgets/error-text";
import { FormCard } from "../../widgets/form-card";
import { Text, type ThemeColors, useAppTheme } from "../../widgets/kit";
import { PosDialogTwoColumnBody } from "../../widgets/pos-dialog-two-column-body";
import { StatusAction } from "../../widgets/status-action";
import { SwitchRow } from "../../widgets/switch";
import { useAppStore } from "../../widgets/use-app-store";
import { useMessage } from "../../widgets/use-message";
import { commandExitCustomerDisplay, refreshCustomerDisplayTargets, setMainDisplayOn } from "../service";
import { formatClockTime } from "./clock-texts";
import { DisplayTargets } from "./display-targets";
import { RemoteControl } from "./remote-control";

/**
 * The order matters: without a configured server the icon stays neutral, even if an earlier error
 * is still stored. With a server, an error outranks the switch, so a display that is on but cannot
 * be reached gets the error colour.
 */
function getIconColor({ customerDisplay, sync }: AppState, colors: ThemeColors): string {
  if (!sync.configured) return colors.onSurfaceVariant;
  if (customerDisplay.lastUplinkError) return colors.error;
  return customerDisplay.displayOn ? colors.primary : colors.onSurfaceVariant;
}

/** In the app bar: whether customers see their receipt, and on which display. */
export function CustomerDisplayAction() {
  const { t } = use(LocaleContext);
  const { colors } = useAppTheme();
  // The selector returns the finished colour instead of the whole state, as the colour is all that
  // the icon needs.
  const color = useAppStore((state) => getIconColor(state, colors));
  // Shared by the dialog, which is locked while the command is under way, and by the remote
  // control, which is told that it is sending.
  const [isExiting, setExiting] = useState(false);
  // The snackbar is rendered beside the dialog's action, not inside the dialog's body.
  const [showMessage, snackbar] = useMessage();

  // Sends one exit command and reports the outcome as a message. It doesn't reject when the
  // command fails, so the remote control need not handle an error.
  const sendExit = async (target: string) => {
    setExiting(true);
    try {
      await commandExitCustomerDisplay(target);
      showMessage(t("customerDisplay.exitCommandSent"));
    } catch (error) {
      showMessage(errorMessage(error, t("customerDisplay.exitCommandFailed")));
    }
    // Reached after success and failure alike, since the catch above swallows the error. Without
    // it the dialog would stay locked.
    setExiting(false);
  };
  return (
    <>
      <StatusAction
        icon="monitor"
        color={color}
        title={t("pos.customerDisplay")}
        testID="pos-customer-display"
        section="customerdisplay"
        maxWidth={{ portrait: 400, landscape: 680 }}
        onOpen={refreshCustomerDisplayTargets}
        isLocked={isExiting}
        renderBody={(ctx, { vertical }) => (
          <PosDialogTwoColumnBody
            ctx={ctx}
            vertical={vertical}
            left={<Controls />}
            right={
              <View style={styles.column}>
                <DisplayTargets />
                <RemoteControl isSending={isExiting} onSend={sendExit} />
              </View>
            }
          />
        )}
      />
      {snackbar}
    </>
  );
}

/**
 * Shows what the store holds about the connection: the switch, the server's address or a note that
 * none is set, the time of the last transmission and its error. The switch shows the stored value
 * and keeps none of its own.
 */
function Controls() {
  const { t, locale } = use(LocaleContext);
  const { displayOn, lastUplinkAt, lastUplinkError } = useAppStore(({ customerDisplay }) => customerDisplay);
  const { configured, host, port } = useAppStore(({ sync }) => sync);
  // No stored time reads as "never" in the user's language. Only the time of day is shown, without
  // a date.
  const time = lastUplinkAt ? formatClockTime(new Date(lastUplinkAt), locale) : t("common.never");
  return (
    <View style={styles.column}>
      <FormCard isHeadless>
        <SwitchRow
          label={t("customerDisplay.displayToggleLabel")}
          hint={t(`customerDisplay.displayToggleHint${displayOn ? "On" : "Off"}`)}
          value={displayOn}
          onValueChange={setMainDisplayOn}
          testID="display-on"
        />
      </FormCard>
      <FormCard isHeadless>
        <View>
          <Text variant="titleSmall">{t("customerDisplay.syncStatusTitle")}</Text>
          <Text variant="bodyMedium" style={styles.breakable}>
            {configured ? t("customerDisplay.syncServerLabel", { host, port }) : t("customerDisplay.syncNotConfigured")}
          </Text>
          <Text variant="bodyMedium">{t("customerDisplay.lastSent", { time })}</Text>
          <ErrorText
            variant="bodySmall"
            text={lastUplinkError ?? ""}
            explanation={lastUplinkError ? t("customerDisplay.uplinkFailed") : ""}
          />
        </View>
      </FormCard>
    </View>
  );
}

const styles = StyleSheet.create({
  column: { gap: 12 },
  breakable: { overflowWrap: "anywhere" } as object,
});
