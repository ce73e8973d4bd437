/*
 * Puts the current rights on an app bar button and runs the dialog behind it. The mode is derived
 * from the stored PIN and the admin gate and read again on their events, so nothing here sets it
 * by hand. Opening and closing go through the gate as well: it sends a request, which is kept as
 * state and decides whether the dialog is visible. The dialog's body follows the mode, and a
 * correct PIN closes the dialog and then runs the request's `onSuccess`.
 */
import { use, useEffect, useState } from "react";
import { StyleSheet, View } from "react-native";
import { LocaleContext } from "../i18n/providers";
import { onUiRefresh } from "../i18n/ui-refresh";
import { hasAdminPin } from "../storage/settings/admin";
import { onSettingsSaved } from "../storage/settings-store";
import {
  type AdminPinDialogRequest,
  closeAdminPinDialog,
  elevateToAdmin,
  hasProtectedActions,
  isAdmin,
  navigateToSettings,
  onAdminPinDialogChange,
  onAdminStateChange,
  openAdminPinDialog,
  surrenderAdmin,
} from "../widgets/admin-gate";
import { Button, type IconName, Text, useAppTheme } from "../widgets/kit";
import { PosAppBarAction } from "../widgets/pos-app-bar-action";
import { PosDialog } from "../widgets/pos-dialog";
import { SecretInput } from "../widgets/secret-input";

type Mode = "unrestricted" | "admin" | "user";

const LOOK: Record<Mode, { icon: IconName; labelKey: string }> = {
  unrestricted: { icon: "shield-account-outline", labelKey: "admin.unrestrictedMode" },
  admin: { icon: "shield-account", labelKey: "admin.adminMode" },
  user: { icon: "account-outline", labelKey: "admin.userMode" },
};

/**
 * The PIN is checked first: without one the mode is "unrestricted", whatever `isAdmin` answers.
 */
function readMode(): Mode {
  if (!hasAdminPin()) return "unrestricted";
  return isAdmin() ? "admin" : "user";
}

/** Shows who may do what, and owns the one PIN dialog: whoever asks the gate for a PIN gets this one. */
export function AdminStatusAction() {
  const { colors } = useAppTheme();
  const { t } = use(LocaleContext);
  const [mode, setMode] = useState(readMode);
  const [request, setRequest] = useState<AdminPinDialogRequest>({ open: false });
  const [requestCount, setRequestCount] = useState(0);

  // Subscribes once. The listeners use only state setters and `readMode`, which looks at the
  // stores afresh, so they can't work with values of an old render.
  useEffect(() => {
    const refresh = () => setMode(readMode());
    const unsubscribes = [
      onAdminStateChange(refresh),
      onSettingsSaved(refresh),
      onUiRefresh(refresh),
      onAdminPinDialogChange((next) => {
        refresh();
        setRequest(next);
        // Closing counts too: from 0, opening gives 1 and closing 2. Each step changes the body's
        // key and so drops a typed PIN and its error.
        setRequestCount((count) => count + 1);
      }),
    ];
    return () => {
      for (const unsubscribe of unsubscribes) unsubscribe();
    };
  }, []);

  // Returns false for a wrong PIN and leaves the dialog open, so that the prompt can show its
  // error. On success the dialog closes before `onSuccess` runs; the other way round, the close
  // would also hit a dialog request made by that callback. `request` is the value of this render,
  // so the callback is still at hand after the close has replaced the state.
  const unlock = (pin: string): boolean => {
    if (!elevateToAdmin(pin)) return false;
    closeAdminPinDialog();
    request.onSuccess?.();
    return true;
  };

  const { icon, labelKey } = LOOK[mode];
  // A new request starts with an empty field, also when it follows on an open one.
  const body = <AdminDialogBody key={requestCount} mode={mode} unlock={unlock} />;
  return (
    <>
      <PosAppBarAction
        icon={icon}
        color={mode === "admin" ? colors.primary : colors.onSurfaceVariant}
        accessibilityLabel={t(labelKey)}
        testID="pos-admin-status"
        onPress={() => openAdminPinDialog()}
      />
      <PosDialog
        visible={request.open}
        onDismiss={closeAdminPinDialog}
        title={t("admin.dialogTitle")}
        titleIcon={icon}
        testID="dialog-admin-status"
        maxWidth={({ portrait }) => (portrait ? 360 : 480)}
        onSettingsPress={() => {
          // Visibility hangs on the request alone, so without this the dialog would stay open over
          // the settings.
          closeAdminPinDialog();
          navigateToSettings("admin");
        }}
        settingsTestID="dialog-admin-status-settings"
      >
        {body}
      </PosDialog>
    </>
  );
}

/**
 * `mode` may change while the dialog is open, for instance when settings are saved; the body then
 * switches at once, and a half-typed PIN goes with the prompt.
 */
function AdminDialogBody({ mode, unlock }: { mode: Mode; unlock: (pin: string) => boolean }) {
  const { colors } = useAppTheme();
  const { t } = use(LocaleContext);
  if (mode === "user") return <PinPrompt unlock={unlock} />;
  if (mode === "unrestricted") {
    return (
      <Text variant="bodyMedium" testID="admin-dialog-no-pin">
        {t("admin.statusNoPinActive")}
      </Text>
    );
  }
  return (
    <View style={styles.body} testID="admin-dialog-admin-active">
      <Text variant="titleMedium" style={{ color: colors.primary }}>
        {t("admin.statusAdminActive")}
      </Text>
      {hasProtectedActions() && <Text variant="bodyMedium">{t("admin.statusAdminActiveDesc")}</Text>}
      <Button
        mode="outlined"
        icon="account-arrow-left"
        testID="dialog-admin-surrender"
        onPress={() => {
          surrenderAdmin();
          closeAdminPinDialog();
        }}
      >
        {t("admin.surrenderAdmin")}
      </Button>
    </View>
  );
}

function PinPrompt({ unlock }: { unlock: (pin: string) => boolean }) {
  const { colors } = useAppTheme();
  const { t } = use(LocaleContext);
  const [pin, setPin] = useState("");
  const [error, setError] = useState("");

  // Blanks around the PIN are cut: " 1234 " is tried as "1234", and blanks alone ask for a PIN
  // without calling `unlock`. After a success nothing is set here, because the dialog is already
  // closing.
  const submit = () => {
    if (pin.trim() === "") setError(t("admin.pinRequired"));
    else if (!unlock(pin.trim())) setError(t("admin.invalidPin"));
  };

  return (
    <View style={styles.body} testID="admin-dialog-pin-prompt">
      {hasProtectedActions() && <Text variant="bodyMedium">{t("admin.statusUserActiveDesc")}</Text>}
      <SecretInput
        label={t("admin.enterPinPrompt")}
        value={pin}
        onChangeText={(text) => {
          setPin(text);
          // The error belongs to the last try, so the next keystroke removes it.
          setError("");
        }}
        keyboardType="numeric"
        autoFocus
        onSubmitEditing={submit}
        // After a wrong PIN the next try can be typed at once.
        blurOnSubmit={false}
        error={error !== ""}
        testID="dialog-admin-pin-input"
        toggleTestID="dialog-admin-pin-toggle-visibility"
      />
      {error !== "" && (
        <Text variant="bodySmall" role="alert" style={{ color: colors.error }} testID="dialog-admin-pin-error">
          {error}
        </Text>
      )}
      <View style={styles.buttons}>
        <Button mode="text" onPress={closeAdminPinDialog} testID="dialog-admin-pin-cancel">
          {t("common.cancel")}
        </Button>
        <Button mode="contained" onPress={submit} testID="dialog-admin-pin-submit">
          {t("admin.unlock")}
        </Button>
      </View>
    </View>
  );
}

const styles = StyleSheet.create({
  body: { gap: 12, alignItems: "stretch" },
  buttons: { flexDirection: "row", justifyContent: "flex-end", gap: 8 },
});
