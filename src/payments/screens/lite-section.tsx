/*
 * Shows the login and reader state of the SDK built into the device, with the buttons for the next
 * possible step. Everything comes from `state`, and each press is handed to `editor`, whose
 * changes come back as new props.
 */
import { use } from "react";
import { LocaleContext } from "../../i18n/providers";
import { FormCard } from "../../widgets/form-card";
import { Button, Text } from "../../widgets/kit";
import { ReadOnlyField } from "../../widgets/read-only-field";
import { isMerchantSdkNativeAvailable } from "../lite/merchant-sdk";
import type { SumUpSectionProps } from "./sumup-entry";

/** Card readers that the device itself drives. */
export function SumUpLiteSection({ editor, state }: SumUpSectionProps) {
  const { t } = use(LocaleContext);
  const { liteSdkLoggedIn, liteReaderConnected, liteMerchantCode, liteSdkBusy } = state;
  const isAvailable = isMerchantSdkNativeAvailable();
  // Shared by all buttons below, so one running SDK action blocks the others too. Without the
  // native part they stay visible but disabled, next to a text that gives the reason.
  const action = {
    loading: liteSdkBusy,
    disabled: !isAvailable || liteSdkBusy || state.disconnecting || state.saving,
  };
  const login = t(liteSdkLoggedIn ? "sumup.sdkLoggedIn" : "sumup.sdkLoggedOut");
  const reader = t(liteReaderConnected ? "sumup.readerConnected" : "sumup.readerDisconnected");
  // Logged out, there is just the login. Logged in, the middle button depends on the stored
  // variant: "lite" opens the card reader, any other one offers to connect it first. Logout is
  // there in both cases.
  return (
    <FormCard isHeadless testID="sumup-lite">
      {liteSdkLoggedIn && liteMerchantCode !== "" && (
        <ReadOnlyField mono label={t("sumup.merchantCode")} value={liteMerchantCode} />
      )}
      <Text variant="bodyMedium">{`${login} · ${reader}`}</Text>
      {!isAvailable && <Text variant="bodyMedium">{t("sumup.liteAndroidOnly")}</Text>}
      {!liteSdkLoggedIn && (
        <Button {...action} mode="contained" icon="login" onPress={editor.onLiteLogin}>
          {t("sumup.loginSdk")}
        </Button>
      )}
      {liteSdkLoggedIn && state.storedVariant === "lite" && (
        <Button {...action} mode="contained" icon="credit-card-wireless" onPress={editor.onOpenCardReader}>
          {t("sumup.openCardReader")}
        </Button>
      )}
      {liteSdkLoggedIn && state.storedVariant !== "lite" && (
        <Button {...action} mode="contained" icon="check" onPress={editor.onConnectLite}>
          {t("sumup.connectLite")}
        </Button>
      )}
      {liteSdkLoggedIn && (
        <Button {...action} mode="outlined" icon="logout" onPress={editor.onLiteLogout}>
          {t("sumup.logoutSdk")}
        </Button>
      )}
    </FormCard>
  );
}
