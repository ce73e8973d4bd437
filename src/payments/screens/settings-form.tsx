/*
 * Puts the card payment settings together: the heading, the switch between Solo and Lite, the view
 * that fits, and the messages. One editor is held for the whole form and handed down with its
 * state, so all sections read the same values and call the same actions. The chosen variant and
 * whether it is connected decide which view, description and buttons appear.
 */
import { use, useEffect } from "react";
import { LocaleContext } from "../../i18n/providers";
import { AppSnackbar } from "../../widgets/app-snackbar";
import { ErrorText } from "../../widgets/error-text";
import { FormHeading } from "../../widgets/form-heading";
import { Button, SegmentedButtons, Text, useAppTheme } from "../../widgets/kit";
import { SettingsFormScroll } from "../../widgets/settings-form-scroll";
import { useStateHolder } from "../../widgets/use-state-holder";
import { SumUpConnectedSummary, SumUpCredentialsConnectForm, SumUpIotSection } from "./account-section";
import { SumUpLiteSection } from "./lite-section";
import { SumUpReadersSection } from "./readers-section";
import { isSoloConnected, SumUpSettingsEditor } from "./settings-editor";
import type { SumUpSectionProps } from "./sumup-entry";

export function SumUpSettingsForm() {
  const { t } = use(LocaleContext);
  const { colors } = useAppTheme();
  const [editor, state] = useStateHolder(() => new SumUpSettingsEditor());
  // Runs once after the first render. `show` returns the function that ends its subscription, and
  // React calls it when the form goes away.
  useEffect(editor.show, []);

  const isLite = state.cardVariant === "lite";
  // Lite needs only to be the variant in use, Solo also a saved account. With Solo in use and Lite
  // merely viewed, this is false, so no disconnect button appears.
  const isConnected = isLite ? state.storedVariant === "lite" : isSoloConnected(state);
  // Lite has one view for both cases. The capital letter matters, because JSX takes a lower-case
  // name for a built-in element.
  const View = isLite ? SumUpLiteSection : isConnected ? ConnectedSolo : SumUpCredentialsConnectForm;
  // Any of these locks the switch and the disconnect button, since both can change the variant in
  // use while an action is still at work on it.
  const isBusy = state.disconnecting || state.saving || state.savingIot || state.liteSdkBusy;
  // The description's key is built from two choices: a connected Lite gives
  // "sumup.descriptionConnectedLite", a Solo without connection "sumup.descriptionDisconnected".
  // All four combinations need a translation.
  return (
    <>
      {/* Another form, so it begins at its top. */}
      <SettingsFormScroll key={isConnected ? "connected" : "credentials"}>
        <FormHeading
          title={t("sumup.title")}
          description={t(`sumup.description${isConnected ? "Connected" : "Disconnected"}${isLite ? "Lite" : ""}`)}
        />
        <SegmentedButtons
          accessibilityLabel={t("sumup.cardVariant")}
          value={state.cardVariant}
          onValueChange={editor.onCardVariantChange}
          disabled={isBusy}
          buttons={[
            { value: "solo", label: t("sumup.cardVariantSolo"), testID: "sumup-variant-solo" },
            { value: "lite", label: t("sumup.cardVariantLite"), testID: "sumup-variant-lite" },
          ]}
        />
        <Text variant="bodySmall" style={{ color: colors.onSurfaceVariant }}>
          {t(isLite ? "sumup.cardVariantDescriptionLite" : "sumup.cardVariantDescriptionSolo")}
        </Text>
        <View editor={editor} state={state} />
        {isConnected && (
          <Button
            mode="outlined"
            icon="link-off"
            textColor={colors.error}
            loading={state.disconnecting}
            disabled={isBusy}
            onPress={editor.onDisconnect}
            testID="sumup-disconnect"
          >
            {t("sumup.disconnect")}
          </Button>
        )}
        <ErrorText isOutcome text={state.saveError} />
      </SettingsFormScroll>
      <AppSnackbar visible={state.snackbar !== ""} onDismiss={editor.dismissSnackbar}>
        {state.snackbar}
      </AppSnackbar>
    </>
  );
}

/** The readers come first: they are what a shop changes. */
function ConnectedSolo(props: SumUpSectionProps) {
  return (
    <>
      <SumUpConnectedSummary {...props} />
      <SumUpReadersSection {...props} />
      <SumUpIotSection {...props} />
    </>
  );
}
