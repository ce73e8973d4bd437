/*
 * Lays out the TSE settings page around one TseSettingsEditor, whose state drives what is drawn
 * and whose methods are handed to the controls. The mode and the token decide between three
 * sections: the printer's TSE, the bound cloud TSE and the entries for binding one. Refused
 * receipts, the custom signature and the tax registration follow below in either mode.
 */
import { use, useEffect, useState } from "react";
import { LocaleContext } from "../../i18n/providers";
import { AppSnackbar } from "../../widgets/app-snackbar";
import { FormCard } from "../../widgets/form-card";
import { FormHeading } from "../../widgets/form-heading";
import { Button, SegmentedButtons } from "../../widgets/kit";
import { SettingsFormScroll } from "../../widgets/settings-form-scroll";
import { useStateHolder } from "../../widgets/use-state-holder";
import { BoundCloudTse, CloudTseEntries } from "./cloud-section";
import { TseCustomSignatureSection } from "./custom-signature-section";
import { EpsonSection } from "./epson-section";
import { ErrorText } from "./error-text";
import { RefusedReceipts } from "./refused-receipts";
import { isCloudTseBound, TseSettingsEditor } from "./settings-editor";
import { TseTaxRegistrationDialog } from "./tax-registration-dialog";

/**
 * The dialog and the snackbar stand outside the keyed scroll area. Binding or unbinding changes
 * that key and rebuilds the area, but an open dialog and a message just shown survive it.
 */
export function TseSettingsForm() {
  const { t } = use(LocaleContext);
  const [editor, state] = useStateHolder(() => new TseSettingsEditor());
  const [isRegistrationOpen, setIsRegistrationOpen] = useState(false);
  // `show` returns the function that stops listening, which React calls as the cleanup on unmount.
  // The list is empty because the editor is meant to live as long as the form.
  useEffect(editor.show, []);

  const isBound = isCloudTseBound(state);
  // Anything but "cloud" counts as "epson", including the empty mode of a till that never chose.
  const mode = state.tseMode === "cloud" ? "cloud" : "epson";
  // Picks among imported components and creates none here, so the section keeps its identity
  // between renders and a field being typed in is not mounted anew.
  const CloudSection = isBound ? BoundCloudTse : CloudTseEntries;
  const Section = mode === "cloud" ? CloudSection : EpsonSection;
  return (
    <>
      {/* Another form, so it begins at its top. */}
      <SettingsFormScroll key={isBound ? "bound" : "entries"}>
        <FormHeading
          title={t("tse.title")}
          description={isBound ? t("tse.descriptionBound") : mode === "cloud" && t("tse.descriptionUnbound")}
        />
        <SegmentedButtons
          accessibilityLabel={t("tse.modeTitle")}
          value={mode}
          onValueChange={editor.onChangeTseMode}
          buttons={[
            { value: "epson", label: t("tse.modeEpson"), icon: "printer-pos" },
            { value: "cloud", label: t("tse.modeCloud"), icon: "cloud-lock-outline" },
          ]}
        />
        <Section editor={editor} state={state} />
        <RefusedReceipts refusals={state.tseStatus.refusals} />
        <ErrorText isOutcome text={state.pairError} />
        <TseCustomSignatureSection
          onSigned={({ receiptId }) => editor.setState({ snackbar: t("tse.customSigSuccess", { receiptId }) })}
        />
        <FormCard testID="tse-tax-registration-section">
          <FormHeading isGroup title={t("tse.taxRegSectionTitle")} description={t("tse.taxRegSectionDescription")} />
          <Button
            mode="outlined"
            icon="printer"
            onPress={() => setIsRegistrationOpen(true)}
            testID="tse-print-tax-registration-btn"
          >
            {t("tse.taxRegOpenButton")}
          </Button>
        </FormCard>
      </SettingsFormScroll>
      <TseTaxRegistrationDialog
        visible={isRegistrationOpen}
        onDismiss={() => setIsRegistrationOpen(false)}
        cashRegisterId={state.entries.cashRegisterId}
        tseStatus={state.tseStatus}
      />
      <AppSnackbar visible={state.snackbar !== ""} onDismiss={editor.dismissSnackbar}>
        {state.snackbar}
      </AppSnackbar>
    </>
  );
}
