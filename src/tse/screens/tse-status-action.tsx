/*
 * Shows the state of the TSE as a coloured icon in the app bar and its details in a dialog. The
 * last status sits in React state, is replaced by the service's change listener and is handed down
 * to the columns and buttons, which only read it. Opening the dialog or pressing refresh asks the
 * service for a new status, whose result arrives through that listener and not through the
 * returned promise.
 */
import { use, useEffect, useState } from "react";
import { toNumberOrNull } from "../../base/values";
import { formatNumber } from "../../i18n/format";
import { LocaleContext } from "../../i18n/providers";
import type { ThemeColors } from "../../theme/kit-theme";
import { STATUS_WARNING_COLOR } from "../../theme/palettes";
import { ErrorText } from "../../widgets/error-text";
import { Button, type IconName, useAppTheme } from "../../widgets/kit";
import { PosDialogTwoColumnBody } from "../../widgets/pos-dialog-two-column-body";
import { StatusAction, useGrace } from "../../widgets/status-action";
import { StatusButtons, StatusColumn, StatusHint, StatusLine, useStatusTime } from "../../widgets/status-lines";
import { formatBytes } from "../display-texts";
import { explainTseFailure } from "../failure-texts";
import { getTseStatus, onTseStatusChange, refreshTseStatus, syncEpsonTseTime, TSE_POLL_MS } from "../service";
import type { TseStatus } from "../status";

/**
 * Phases without a row get the check icon, so "error" and "offline" differ from "online" by colour
 * alone.
 */
const ICONS: Partial<Record<TseStatus["phase"], IconName>> = {
  "needs-setup": "shield-alert-outline",
  "not-configured": "shield-off-outline",
};

/**
 * Only these device states have a translation; another one is shown as the device names it.
 */
const STATE_KEYS: Record<string, string> = {
  INITIALIZED: "tse.epsonStateInitialized",
  UNINITIALIZED: "tse.epsonStateUninitialized",
};

function tseIconColor({ phase, configured, lastError, polling }: TseStatus, isRecent: boolean, colors: ThemeColors) {
  // Has to come before the health test: this phase occurs only while nothing is configured, which
  // would give the error colour below.
  if (phase === "needs-setup") return STATUS_WARNING_COLOR;
  // A running poll makes up for a last success that is too old, so the icon doesn't turn to the
  // error colour just while an answer is awaited. A recorded error isn't excused that way.
  const isHealthy = configured && phase !== "error" && !lastError && (polling || isRecent);
  return isHealthy ? colors.primary : colors.error;
}

/** Tells in the app bar whether receipts are signed. */
export function TseStatusAction() {
  const { t } = use(LocaleContext);
  const { colors } = useAppTheme();
  const [status, setStatus] = useState(getTseStatus);
  // The grace is longer than one poll interval, so a success doesn't count as old when the next
  // poll is merely due. With an interval of 60 seconds it would last 90.
  const isRecent = useGrace(status.lastOkAt, 1.5 * TSE_POLL_MS);
  // The listener's unsubscribe function is returned to React as the cleanup, so the subscription
  // ends with the component.
  useEffect(() => onTseStatusChange(setStatus), []);
  // Nobody awaits this promise, so a rejection is caught here to keep it from going unhandled.
  const refresh = () => void refreshTseStatus().catch(() => {});
  return (
    <StatusAction
      icon={ICONS[status.phase] ?? "shield-check-outline"}
      color={tseIconColor(status, isRecent, colors)}
      title={t("tseStatus.title")}
      testID="pos-tse-status"
      dialogName="tse"
      section="tse"
      maxWidth={{ portrait: 420, landscape: 720 }}
      onOpen={refresh}
      renderBody={(ctx, { vertical }) => (
        <PosDialogTwoColumnBody
          ctx={ctx}
          vertical={vertical}
          left={<Connection status={status} />}
          right={<Capacity status={status} />}
          footer={<Buttons status={status} onRefresh={refresh} />}
        />
      )}
    />
  );
}

function Connection({ status }: { status: TseStatus }) {
  const { t } = use(LocaleContext);
  const toTime = useStatusTime();
  const { configured, lastError, serial, cashRegisterId, serverHost, serverPort } = status;
  const isEpson = status.source === "epson";
  const notBound = t("tseStatus.notBound");
  // The status can name the cloud as source as soon as that mode is chosen, so configured is asked
  // too before the cloud is shown as connected.
  const source = isEpson ? t("tseStatus.sourceEpson") : configured ? t("tseStatus.sourceCloud") : notBound;
  return (
    <StatusColumn title={t("tseStatus.connectionTitle")}>
      <StatusLine label={t("tseStatus.source")} value={source} />
      {!isEpson && (
        <StatusLine label={t("tseStatus.server")} value={configured ? `${serverHost}:${serverPort}` : notBound} />
      )}
      {isEpson && <PrinterLines status={status} />}
      <StatusLine label={t("tseStatus.cashRegister", { id: cashRegisterId || "—" })} />
      <StatusLine label={t("tseStatus.lastUpdate", { time: toTime(status.lastOkAt) })} />
      <StatusLine label={t("tseStatus.serial")} value={serial || "—"} isCode />
      {isEpson && <DeviceLines status={status} />}
      <Hint status={status} />
      <ErrorText variant="bodySmall" text={lastError ?? ""} explanation={explainTseFailure(lastError ?? "")} />
    </StatusColumn>
  );
}

function PrinterLines({ status }: { status: TseStatus }) {
  const { t } = use(LocaleContext);
  const { epsonHost, epsonPort, brand, vendorType, bsiCertId } = status;
  // Empty parts drop out together with their separator: "A", "" and "C" give "A · C". If all are
  // empty, the line is left out.
  const module = [brand, vendorType, bsiCertId].filter(Boolean).join(" · ");
  return (
    <>
      <StatusLine label={t("tseStatus.printerEndpoint")} value={epsonHost ? `${epsonHost}:${epsonPort}` : "—"} />
      {module !== "" && <StatusLine label={t("tseStatus.brand")} value={module} />}
    </>
  );
}

function DeviceLines({ status }: { status: TseStatus }) {
  const { t } = use(LocaleContext);
  const {
    tseInitializationState: state,
    tseHealth,
    hasPassedSelfTest,
    epsonDetected,
    certificateExpirationDate,
  } = status;
  // Undefined for a state without a translation, in which case the raw text is shown.
  const stateKey = STATE_KEYS[state];
  // A self-test that hasn't passed gives false and is filtered out. The line itself depends on
  // tseHealth alone, so a passed self-test without a health text stays hidden.
  const health = [tseHealth, hasPassedSelfTest && t("tse.epsonSelfTestOk")].filter(Boolean).join(" · ");
  // Shown only for a detected device, because hasValidTime is false by default and would otherwise
  // ask for a sync before anything was read.
  const clock = t(status.hasValidTime ? "tse.epsonClockValid" : "tse.epsonClockNeedsSync");
  // Keeps the date of an ISO time: "2030-01-31T10:00:00Z" becomes "2030-01-31". An empty text
  // stays empty and hides the line.
  const date = certificateExpirationDate.slice(0, 10);
  return (
    <>
      {state !== "" && <StatusLine label={t("tseStatus.initState", { state: stateKey ? t(stateKey) : state })} />}
      {tseHealth !== "" && <StatusLine label={t("tseStatus.health", { health })} />}
      {epsonDetected && <StatusLine label={t("tseStatus.clock", { clock })} />}
      {date !== "" && <StatusLine label={t("tseStatus.certExpiry", { date })} />}
    </>
  );
}

function Hint({ status: { epsonNeedsCredentials, epsonNeedsSetup, configured } }: { status: TseStatus }) {
  const { t } = use(LocaleContext);
  // Comes before the general hint, since a detected Epson device without credentials isn't
  // configured either and would otherwise be told only to bind a TSE.
  if (epsonNeedsCredentials || epsonNeedsSetup) {
    return <StatusHint color={STATUS_WARNING_COLOR}>{t("tseStatus.epsonDetectedHint")}</StatusHint>;
  }
  return configured ? null : <StatusHint>{t("tseStatus.bindHint")}</StatusHint>;
}

function formatCount(count: unknown): string {
  const number = toNumberOrNull(count);
  // Only null becomes a dash, so a count of zero still shows as a number.
  return number === null ? "—" : formatNumber(number, { minimumFractionDigits: 0, maximumFractionDigits: 0 });
}

function Capacity({ status }: { status: TseStatus }) {
  const { t } = use(LocaleContext);
  const { createdSignatures, maxSignatures, tarExportSize } = status;
  const isEpson = status.source === "epson";
  // These counts arrive as text. Each side falls back on its own: "2" and " " show as "2" and "—".
  const count = (used: string, max: string) => ({ count: used.trim() || "—", max: max.trim() || "—" });
  const clients = count(status.registeredClients, status.maxNumberClients);
  const transactions = count(status.currentNumberOfTransactions, status.maxNumberTransactions);
  const signatures = { used: formatCount(createdSignatures), max: formatCount(maxSignatures) };
  return (
    <StatusColumn title={t("tseStatus.infoTitle")}>
      <StatusLine label={t("tseStatus.registeredClients", clients)} />
      <StatusLine label={t("tseStatus.currentTransactions", transactions)} />
      {isEpson && createdSignatures !== null && <StatusLine label={t("tseStatus.signatures", signatures)} />}
      {isEpson && tarExportSize !== null && (
        <StatusLine label={t("tseStatus.tarSize", { size: formatBytes(tarExportSize) })} />
      )}
    </StatusColumn>
  );
}

function Buttons({ status, onRefresh }: { status: TseStatus; onRefresh: () => void }) {
  const { t } = use(LocaleContext);
  const [isSyncing, setIsSyncing] = useState(false);
  // The sync button needs an Epson TSE that is both configured and detected, while refresh needs
  // no more than a configured TSE or a known printer host.
  const { source, configured, printerConfigured, epsonConfigured, epsonDetected, polling } = status;
  const syncTime = async () => {
    setIsSyncing(true);
    // What went wrong shows in the clock's line and in the engine's own error.
    await syncEpsonTseTime().catch(() => {});
    // Reached after a failure too, since the rejection is caught above; otherwise the button would
    // stay disabled.
    setIsSyncing(false);
  };
  return (
    <StatusButtons>
      {source === "epson" && epsonConfigured && epsonDetected && (
        <Button
          mode="outlined"
          loading={isSyncing}
          disabled={isSyncing || polling}
          onPress={syncTime}
          testID="tse-status-sync-time"
        >
          {t("tseStatus.syncTime")}
        </Button>
      )}
      <Button
        mode="outlined"
        disabled={polling || !(configured || printerConfigured)}
        onPress={onRefresh}
        testID="tse-status-refresh"
      >
        {t("tseStatus.refresh")}
      </Button>
    </StatusButtons>
  );
}
