/*
 * Draws the account part of the SumUp settings: a form for the credentials, a read-only summary
 * once connected, and a section for the IoT entries alone. The components hold no state of their
 * own: values and busy flags come in through `state`, and button presses go to `editor`. The IoT
 * fields are shared, so the form and the separate section offer the same entries.
 */
import { use } from "react";
import { LocaleContext } from "../../i18n/providers";
import { nativeModule } from "../../platform/platform";
import { ErrorText } from "../../widgets/error-text";
import { FormCard } from "../../widgets/form-card";
import { FormHeading } from "../../widgets/form-heading";
import { Button } from "../../widgets/kit";
import { ReadOnlyField } from "../../widgets/read-only-field";
import { maskApiKey } from "../credential-checks";
import { getSumUpStatus } from "../service";
import { IOT_ENTRIES } from "./settings-editor";
import { SumUpEntry, type SumUpSectionProps } from "./sumup-entry";

/**
 * With neither the native module nor a saved entry, just the heading remains, with a text that
 * says so.
 */
function SumUpIotFields(props: SumUpSectionProps) {
  const { t } = use(LocaleContext);
  // Entries that are there already can still be cleared.
  const isOffered = nativeModule("IotMqtt") || IOT_ENTRIES.some((name) => props.state.saved[name]);
  return (
    <>
      <FormHeading
        isGroup
        title={t("sumup.iotTitle")}
        description={t(isOffered ? "sumup.iotDescription" : "sumup.iotUnavailable")}
      />
      {isOffered && IOT_ENTRIES.map((name) => <SumUpEntry key={name} name={name} {...props} />)}
    </>
  );
}

/**
 * One button saves both cards, and it is disabled while saving, so a second press can't start
 * another save.
 */
export function SumUpCredentialsConnectForm(props: SumUpSectionProps) {
  const { t } = use(LocaleContext);
  const { editor, state } = props;
  return (
    <>
      <FormCard isHeadless>
        <SumUpEntry name="merchantCode" {...props} />
        <SumUpEntry name="apiKey" {...props} />
        <SumUpEntry name="webhook" {...props} />
      </FormCard>
      <FormCard>
        <SumUpIotFields {...props} />
      </FormCard>
      <Button
        mode="contained"
        icon="content-save"
        loading={state.saving}
        disabled={state.saving}
        onPress={editor.onSave}
        testID="sumup-save"
      >
        {t("common.save")}
      </Button>
    </>
  );
}

/**
 * The key is masked before it reaches the field. The affiliate key's absence is asked of the
 * service's status at each render, not of `state`.
 */
export function SumUpConnectedSummary({ state: { saved } }: SumUpSectionProps) {
  const { t } = use(LocaleContext);
  return (
    <FormCard isHeadless testID="sumup-connected">
      <ReadOnlyField mono label={t("sumup.merchantCode")} value={saved.merchantCode} />
      <ReadOnlyField
        mono
        label={t("sumup.apiKey")}
        value={maskApiKey(saved.apiKey)}
        supportingText={t("sumup.disconnectHint")}
      />
      <ReadOnlyField mono label={t("sumup.webhook")} value={saved.webhook || t("common.none")} />
      <ErrorText text={getSumUpStatus().lacksAffiliateKey ? t("checkout.affiliateRequired") : ""} />
    </FormCard>
  );
}

/**
 * The button spins for its own save alone, but is also blocked during a disconnect or a save of
 * the account, which could otherwise overlap with it.
 */
export function SumUpIotSection(props: SumUpSectionProps) {
  const { t } = use(LocaleContext);
  const { editor, state } = props;
  return (
    <FormCard>
      <SumUpIotFields {...props} />
      <Button
        mode="contained"
        icon="content-save"
        loading={state.savingIot}
        disabled={state.savingIot || state.disconnecting || state.saving}
        onPress={editor.onSaveIot}
        testID="sumup-save-iot"
      >
        {t("sumup.saveIot")}
      </Button>
    </FormCard>
  );
}
