/*
 * Asks before it sends the command to leave display mode: the button only opens the question, and
 * confirming it calls onSend with the target chosen in the app store. Whether a command is under
 * way is known to the parent, which passes it in as isSending; the only state held here is whether
 * the question is open.
 */
import { use, useState } from "react";
import { StyleSheet, View } from "react-native";
import { LocaleContext } from "../../i18n/providers";
import { Button, Text, useAppTheme } from "../../widgets/kit";
import { useAppStore } from "../../widgets/use-app-store";
import { ConfirmBox } from "./confirm-box";

export interface RemoteControlProps {
  isSending: boolean;
  /** To the chosen display; empty for all of them. */
  onSend: (target: string) => Promise<void>;
}

/** Turns the chosen displays back into tills. */
export function RemoteControl({ isSending, onSend }: RemoteControlProps) {
  const { t } = use(LocaleContext);
  const { colors } = useAppTheme();
  const [isConfirming, setConfirming] = useState(false);
  const target = useAppStore(({ customerDisplay }) => customerDisplay.targetTerminalId);
  const isConfigured = useAppStore(({ sync }) => sync.configured);
  // The question stays open, and busy for as long as the parent says so, until onSend has
  // resolved. If it rejects, the last step is not reached and the question remains for another
  // try.
  const send = async () => {
    await onSend(target);
    setConfirming(false);
  };
  return (
    <View style={styles.group}>
      <Text variant="titleSmall">{t("customerDisplay.remoteControlTitle")}</Text>
      {isConfirming ? (
        <ConfirmBox
          text={t("customerDisplay.exitConfirmPrompt")}
          confirmLabel={t("customerDisplay.exitConfirmAction")}
          isBusy={isSending}
          onConfirm={send}
          onCancel={() => setConfirming(false)}
          testID="display-exit-confirm"
        />
      ) : (
        <Button
          mode="outlined"
          icon="monitor-off"
          textColor={colors.error}
          disabled={!isConfigured}
          onPress={() => setConfirming(true)}
          testID="display-exit"
        >
          {t("customerDisplay.exitDisplayButton")}
        </Button>
      )}
    </View>
  );
}

const styles = StyleSheet.create({ group: { gap: 8 } });
