/*
 * Holds the two faces of the cloud TSE settings: the form for entering the connection, and the
 * view of a TSE that is already bound. Both get the same editor and state; they only display the
 * state and hand every press to the editor's callbacks, so nothing is stored here. The bound view
 * adds the polled status, with certificate and open transactions.
 */
import { use } from "react";
import { LocaleContext } from "../../i18n/providers";
import { FormCard } from "../../widgets/form-card";
import { FormHeading } from "../../widgets/form-heading";
import { Button } from "../../widgets/kit";
import { ReadOnlyField } from "../../widgets/read-only-field";
import { maskSecret } from "../display-texts";
import { TseCertificateBlock } from "./certificate-block";
import { DisconnectButton } from "./disconnect-button";
import { ErrorText } from "./error-text";
import { OpenTransactionsBlock } from "./open-transactions";
import type { TseEditorState, TseSettingsEditor } from "./settings-editor";
import { TseEntry } from "./tse-entry";

export interface TseSectionProps {
  editor: TseSettingsEditor;
  state: TseEditorState;
}

export function CloudTseEntries({ editor, state }: TseSectionProps) {
  const { t } = use(LocaleContext);
  // Every entry gets the same editor and state, and its name tells which setting it edits.
  const entry = { editor, state };
  return (
    <FormCard>
      <FormHeading isGroup title={t("tse.cloudSectionTitle")} description={t("tse.cloudSectionOverrideHint")} />
      <TseEntry name="serverHost" {...entry} />
      <TseEntry name="serverPort" {...entry} />
      <TseEntry name="bindPin" {...entry} />
      <TseEntry name="cashRegisterId" {...entry} />
      <Button
        mode="contained"
        icon="content-save"
        loading={state.saving}
        disabled={state.saving}
        onPress={editor.onSave}
      >
        {t("tse.saveAndBind")}
      </Button>
    </FormCard>
  );
}

/**
 * Shows the saved settings as read-only text, with the PIN masked. For the token only the fact
 * that the TSE is bound appears, not its value.
 */
export function BoundCloudTse({ editor, state }: TseSectionProps) {
  const { t } = use(LocaleContext);
  const { saved, tseStatus, unpairing } = state;
  // Refreshing and unbinding lock each other out: while either runs, both buttons are disabled,
  // though only the one concerned shows its spinner.
  const isBlocked = tseStatus.polling || unpairing;
  return (
    <>
      <FormCard isHeadless>
        <ReadOnlyField label={t("tse.serverHost")} value={saved.serverHost} />
        <ReadOnlyField label={t("tse.serverPort")} value={saved.serverPort} />
        <ReadOnlyField label={t("tse.bindPin")} value={maskSecret(saved.bindPin)} />
        <ReadOnlyField label={t("tse.cashRegisterId")} value={saved.cashRegisterId} />
        <ReadOnlyField label={t("tse.authToken")} value={t("tse.bound")} supportingText={t("tse.unbindHint")} />
        <BoundStatus state={state} />
      </FormCard>
      <Button
        mode="outlined"
        icon="refresh"
        loading={tseStatus.polling}
        disabled={isBlocked}
        onPress={editor.onRefreshStatus}
      >
        {t("tse.refreshStatus")}
      </Button>
      <DisconnectButton
        label={t("tse.unbind")}
        isRunning={unpairing}
        disabled={isBlocked}
        onDisconnect={editor.onUnpair}
        testID="tse-unbind"
      />
    </>
  );
}

/**
 * A serial number counts here as the sign that a status has arrived. Once there is one, it stays
 * on display during a later poll, and the last error is no longer shown. Without one, the field
 * reads as loading during a poll and as none otherwise, with the error below the block.
 */
function BoundStatus({ state }: Pick<TseSectionProps, "state">) {
  const { t } = use(LocaleContext);
  const { tseStatus, unpairing } = state;
  const { serial, polling, leafCertificate, algorithm, lastError } = tseStatus;
  return (
    <>
      <ReadOnlyField mono label={t("tse.serial")} value={serial || t(polling ? "common.loading" : "common.none")} />
      <TseCertificateBlock leafCertificate={leafCertificate} algorithm={algorithm} loading={polling} />
      <OpenTransactionsBlock status={tseStatus} disabled={polling || unpairing} />
      {!serial && <ErrorText text={lastError ?? ""} />}
    </>
  );
}
