/*
 * Renders the settings card for a signing device that sits in a receipt printer. What it shows is
 * derived from `state` on every render, and presses and choices go to handlers on `editor`, so the
 * components keep no state of their own. Once a printer address is known, control passes to
 * PrinterTse, which offers the check and then shows either the saved values of an active device or
 * the entries for setting up a detected one. Those two parts exclude each other through
 * `isActive`.
 */
import { use } from "react";
import { StyleSheet } from "react-native";
import { LocaleContext } from "../../i18n/providers";
import { isUsbTarget } from "../../storage/settings/printer";
import { DEFAULT_EPSON_TSE_PORT, toTseHost } from "../../storage/settings/tse";
import { ChoiceButtons } from "../../widgets/choice-buttons";
import { FormCard } from "../../widgets/form-card";
import { FormHeading } from "../../widgets/form-heading";
import { Button, Divider, Text, useAppTheme } from "../../widgets/kit";
import { ReadOnlyField } from "../../widgets/read-only-field";
import { maskSecret } from "../display-texts";
import type { TseSectionProps } from "./cloud-section";
import { DisconnectButton } from "./disconnect-button";
import { EpsonIdentityDetails } from "./epson-identity";
import { ErrorText } from "./error-text";
import { OpenTransactionsBlock } from "./open-transactions";
import { isEpsonTseActive, type TseEditorState } from "./settings-editor";
import { TseEntry } from "./tse-entry";

/**
 * An empty `printerIp` leaves nothing to check or to show an endpoint for, so a hint takes the
 * place of the whole inner part.
 */
export function EpsonSection({ editor, state }: TseSectionProps) {
  const { colors } = useAppTheme();
  const { t } = use(LocaleContext);
  return (
    <FormCard testID="epson-tse-section">
      <FormHeading isGroup title={t("tse.epsonSectionTitle")} description={t("tse.epsonSectionDescription")} />
      {state.printerIp ? (
        <PrinterTse editor={editor} state={state} />
      ) : (
        <Text variant="bodyMedium" style={{ color: colors.onSurfaceVariant }}>
          {t("tse.epsonNoPrinterHint")}
        </Text>
      )}
    </FormCard>
  );
}

/**
 * The port entry has two places with the same testID: here while the network printer is offline,
 * and in SetUpEntries once a device is detected. The first needs `!epsonDetected` and the second
 * `epsonDetected`, so they can't appear together; keep that when changing the conditions. Identity
 * details also stay visible for an active device that isn't detected at the moment.
 */
function PrinterTse({ editor, state }: TseSectionProps) {
  const { t } = use(LocaleContext);
  const { printerIp, tseStatus, epsonProbing, epsonActivating, epsonDisconnecting } = state;
  const { epsonDetected, polling } = tseStatus;
  const isActive = isEpsonTseActive(state);
  // A detected device outranks the probe state: "printer-offline" counts here just while nothing
  // is detected, the same precedence that describeProbe follows.
  const isOffline = !epsonDetected && tseStatus.epsonProbeState === "printer-offline";
  // A USB target such as "usb:1" has no port and is shown as it stands. A network address gets a
  // colon and the port from shownPort.
  const endpoint = isUsbTarget(printerIp) ? printerIp : `${printerIp}:${shownPort(state)}`;
  return (
    <>
      {state.networkPrinters.length > 1 && <PrinterChoice editor={editor} state={state} />}
      <ReadOnlyField mono label={t("tse.epsonPrinterEndpoint")} value={endpoint} />
      <ProbeLine state={state} />
      {!isActive && isOffline && !isUsbTarget(printerIp) && (
        <TseEntry name="epsonPort" testID="epson-tse-port" editor={editor} state={state} />
      )}
      <Button
        mode="outlined"
        compact
        icon="printer-search"
        loading={epsonProbing || polling}
        disabled={epsonProbing || polling || epsonActivating || epsonDisconnecting}
        onPress={editor.onProbePrinterTse}
        testID="epson-tse-probe-btn"
      >
        {t("tse.epsonCheckPrinter")}
      </Button>
      {(epsonDetected || isActive) && (
        <>
          <EpsonIdentityDetails status={tseStatus} />
          {state.epsonEnabled && <OpenTransactionsBlock status={tseStatus} disabled={polling || epsonDisconnecting} />}
        </>
      )}
      {isActive && <ActiveTse editor={editor} state={state} />}
      {!isActive && epsonDetected && <SetUpEntries editor={editor} state={state} />}
      <ErrorText isOutcome text={state.epsonError} />
    </>
  );
}

/**
 * Reads the port from `entries`, not from `saved`, so the endpoint line and the offline message
 * name the port in the entry. An entry that is empty or holds just spaces falls back to the
 * default port.
 */
function shownPort({ entries }: TseEditorState): string {
  return entries.epsonPort.trim() || DEFAULT_EPSON_TSE_PORT;
}

/**
 * Shown when there is more than one printer to choose from. The `!` after `find` relies on the ids
 * handed to `onChange` coming from the choices, which are built from the same `networkPrinters`
 * list.
 */
function PrinterChoice({ editor, state }: TseSectionProps) {
  const { t } = use(LocaleContext);
  const { networkPrinters, epsonPrinterId } = state;
  return (
    <ChoiceButtons
      label={t("tse.epsonSelectPrinter")}
      value={epsonPrinterId}
      onChange={(id) => editor.onSelectTsePrinter(networkPrinters.find((printer) => printer.id === id)!)}
      choices={networkPrinters.map((printer) => {
        const address = toTseHost(printer);
        // A printer named Bar reads "Bar (address)", which keeps two printers of the same name
        // apart. One without a name is labelled by its address alone.
        const label = printer.name ? `${printer.name} (${address})` : address;
        return { value: printer.id, label, icon: printer.transport === "usb" ? "usb" : "printer-outline" };
      })}
    />
  );
}

/**
 * Picks the text key, its parameters and its colour for the probe line. The first match wins, so
 * the order is the precedence: a running check, then a detected device, then the two kinds of
 * failure. Moving a failure above `epsonDetected` would report an error for a device that was
 * found.
 */
function describeProbe(state: TseEditorState): { key: string; params?: object; color: ProbeColor } | undefined {
  const { epsonProbing, tseStatus, printerIp } = state;
  const { epsonProbeState, epsonProbeCode, epsonDetected } = tseStatus;
  // Either flag is enough: `epsonProbing` belongs to the editor's state, while "probing" comes
  // with the device status, and the two need not change in the same render.
  if (epsonProbing || epsonProbeState === "probing") {
    return { key: "tse.epsonProbeChecking", color: "onSurfaceVariant" };
  }
  if (epsonDetected) {
    return { key: isEpsonTseActive(state) ? "tse.epsonProbeActive" : "tse.epsonProbeAvailable", color: "primary" };
  }
  if (epsonProbeState === "unavailable") {
    // The message has a place for a code, so an empty `epsonProbeCode` is replaced by a general
    // one instead of leaving a gap in the sentence.
    const params = { code: epsonProbeCode || "DEVICE_OPEN_ERROR" };
    return { key: "tse.epsonProbeUnavailable", params, color: "onSurfaceVariant" };
  }
  // The remaining states have nothing to report; `undefined` makes ProbeLine render nothing.
  if (epsonProbeState !== "printer-offline") return undefined;
  // The advice differs by connection: a USB failure can name just an error code, whereas a network
  // failure names the port, which the user can correct in the entry above the check button.
  return isUsbTarget(printerIp)
    ? { key: "tse.epsonProbeUsbOffline", params: { code: epsonProbeCode || "CONNECT_FAILED" }, color: "error" }
    : { key: "tse.epsonProbeOffline", params: { port: shownPort(state) }, color: "error" };
}

/**
 * These names are used as keys into the theme's colours in ProbeLine, so a new member must exist
 * there too.
 */
type ProbeColor = "onSurfaceVariant" | "primary" | "error";

/**
 * Resolves the colour name against the current theme. Results without `params` still work, because
 * spreading `undefined` gives an empty object.
 */
function ProbeLine({ state }: Pick<TseSectionProps, "state">) {
  const { colors } = useAppTheme();
  const { t } = use(LocaleContext);
  const probe = describeProbe(state);
  if (!probe) return null;
  return (
    <Text
      variant="bodyMedium"
      role="status"
      testID="epson-tse-probe-status"
      style={{ color: colors[probe.color], fontWeight: "600" }}
    >
      {t(probe.key, { ...probe.params })}
    </Text>
  );
}

/**
 * Shows `saved` values, not the entries, with key, PINs and PUK masked. Admin PIN and PUK have a
 * line just when they are saved. The buttons lock each other through the busy flags: syncing the
 * time waits for polling, export and disconnect, and the export also needs an admin PIN that isn't
 * blank.
 */
function ActiveTse({ editor, state }: TseSectionProps) {
  const { t } = use(LocaleContext);
  const { saved, tseStatus, epsonSyncingTime, epsonExportingTar, epsonDisconnecting, epsonActivating } = state;
  const { polling } = tseStatus;
  return (
    <>
      <Divider />
      <ReadOnlyField label={t("tse.cashRegisterId")} value={saved.cashRegisterId} />
      <ReadOnlyField label={t("tse.epsonSecretKey")} value={maskSecret(saved.epsonSecretKey)} />
      <ReadOnlyField label={t("tse.epsonTimeAdminPin")} value={maskSecret(saved.epsonTimeAdminPin)} />
      {saved.epsonAdminPin && <ReadOnlyField label={t("tse.epsonAdminPin")} value={maskSecret(saved.epsonAdminPin)} />}
      {saved.epsonPuk && <ReadOnlyField label={t("tse.epsonPuk")} value={maskSecret(saved.epsonPuk)} />}
      <Button
        mode="outlined"
        icon="clock-check-outline"
        loading={epsonSyncingTime}
        disabled={epsonSyncingTime || polling || epsonDisconnecting || epsonExportingTar}
        onPress={editor.onSyncEpsonTime}
        testID="epson-tse-sync-time-btn"
      >
        {t("tse.epsonSyncTime")}
      </Button>
      <Button
        mode="outlined"
        icon="archive-arrow-down-outline"
        loading={epsonExportingTar}
        disabled={!saved.epsonAdminPin.trim() || epsonExportingTar || epsonDisconnecting}
        onPress={editor.onExportEpsonTar}
        testID="epson-tse-export-tar-btn"
      >
        {t("tse.epsonExportTar")}
      </Button>
      <DisconnectButton
        label={t("tse.epsonDisconnect")}
        isRunning={epsonDisconnecting}
        disabled={epsonDisconnecting || epsonActivating}
        onDisconnect={editor.onDisconnectEpsonTse}
        testID="epson-tse-disconnect-btn"
      />
      {state.lastTarExportLocation !== "" && (
        <Text variant="bodySmall" selectable style={styles.location}>
          {state.lastTarExportLocation}
        </Text>
      )}
    </>
  );
}

/**
 * Offers the entries that activation works with; the port is left out for USB, where it has no
 * meaning. The entries stay editable through `editor`, and nothing is checked here before the
 * button hands over to `onActivateEpsonTse`.
 */
function SetUpEntries({ editor, state }: TseSectionProps) {
  const { t } = use(LocaleContext);
  const entry = { editor, state };
  // Changes just the button's label. A new device and one that was initialized before go through
  // the same handler, so telling them apart is left to it.
  const needsSetUp = state.tseStatus.tseInitializationState === "UNINITIALIZED";
  return (
    <>
      <Divider />
      <Text variant="bodyMedium">{t("tse.epsonNeedsSetupHint")}</Text>
      <TseEntry name="cashRegisterId" testID="epson-tse-client-id" {...entry} />
      {!isUsbTarget(state.printerIp) && <TseEntry name="epsonPort" testID="epson-tse-port" {...entry} />}
      <TseEntry name="epsonSecretKey" testID="epson-tse-secret-key" {...entry} />
      <TseEntry name="epsonTimeAdminPin" testID="epson-tse-time-admin-pin" {...entry} />
      <TseEntry name="epsonAdminPin" testID="epson-tse-admin-pin" {...entry} />
      <TseEntry name="epsonPuk" testID="epson-tse-puk" {...entry} />
      <Button
        mode="contained"
        icon="shield-check"
        loading={state.epsonActivating}
        disabled={state.epsonActivating}
        onPress={editor.onActivateEpsonTse}
        testID="epson-tse-activate-btn"
      >
        {t(needsSetUp ? "tse.epsonSetupAndActivate" : "tse.epsonActivate")}
      </Button>
    </>
  );
}

/**
 * `overflowWrap` is a web property outside React Native's style types, hence the cast. It lets a
 * long path without spaces break instead of running out of the card.
 */
const styles = StyleSheet.create({
  location: { overflowWrap: "anywhere" } as object,
});
