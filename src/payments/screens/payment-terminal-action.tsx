/*
 * Shows the state of card payments as an icon in the app bar, and the details in a dialog behind
 * it. The status comes from the payment service: it is read once at first, then replaced by each
 * change that the service reports. Opening the dialog also asks for a fresh one. The dialog's
 * parts get that status and one common `now` as props, so all relative times in it refer to the
 * same moment. Missing values appear as a dash.
 */
import { Fragment, use, useEffect, useState } from "react";
import { formatMoney } from "../../i18n/format";
import { LocaleContext } from "../../i18n/providers";
import { formatDuration, formatTimeAgo } from "../../i18n/time-ago";
import { fromCents } from "../../sales/money";
import type { ThemeColors } from "../../theme/kit-theme";
import { ErrorText } from "../../widgets/error-text";
import { Button, useAppTheme } from "../../widgets/kit";
import { PosDialogTwoColumnBody } from "../../widgets/pos-dialog-two-column-body";
import { StatusAction } from "../../widgets/status-action";
import { StatusButtons, StatusColumn, StatusHint, StatusLine } from "../../widgets/status-lines";
import {
  dismissSurplusCharge,
  getSumUpStatus,
  onSumUpStatusChange,
  refreshSumUpStatus,
  type SumUpStatus,
} from "../service";

/**
 * Keys are spelled as the service reports them; a connection that is not listed is shown under its
 * reported name.
 */
const CONNECTION_NAMES: Record<string, string> = {
  btle: "Bluetooth",
  edge: "Edge",
  gprs: "GPRS",
  lte: "LTE",
  umts: "UMTS",
  usb: "USB",
};

/**
 * `satisfies` makes the type check fail when a phase has no colour, while `as const` keeps the
 * exact names, with which the theme's colours can be indexed.
 */
const PHASE_COLORS = {
  error: "error",
  "not-configured": "onSurfaceVariant",
  online: "primary",
  "no-reader": "onSurface",
  polling: "onSurface",
  offline: "onSurface",
} as const satisfies Record<SumUpStatus["phase"], keyof ThemeColors>;

/** Tells in the app bar whether customers can pay by card. */
export function PaymentTerminalAction({ paymentActive = false }: { paymentActive?: boolean }) {
  const { t } = use(LocaleContext);
  const { colors } = useAppTheme();
  const [status, setStatus] = useState(getSumUpStatus);
  // Kept in state because rendering alone must not move the clock. It is set anew when the dialog
  // opens and when it is reread, which brings "time ago" texts up to date.
  const [now, setNow] = useState(Date.now);
  // The subscription's return value serves as the effect's cleanup, so the listener goes when the
  // icon is unmounted.
  useEffect(() => onSumUpStatusChange(setStatus), []);
  // A rejection is dropped here, as nobody awaits it; the footer takes its error text from the
  // status.
  const refresh = () => void refreshSumUpStatus().catch(() => {});
  const open = () => {
    setNow(Date.now());
    refresh();
  };
  // Either one turns the icon to the error colour even if the phase is "online". A running payment
  // outranks both: the icon then has the tertiary colour.
  const needsHelp = status.lacksAffiliateKey || status.surplusCharges.length > 0;
  // The first that applies wins, so an offline reader is mentioned just when no affiliate key is
  // lacking and no last error is known.
  const problem =
    (status.lacksAffiliateKey && t("checkout.affiliateRequired")) ||
    status.lastError ||
    (status.phase === "offline" && t("checkout.readerOffline"));
  return (
    <StatusAction
      icon={status.phase === "not-configured" ? "credit-card-off-outline" : "credit-card-outline"}
      color={paymentActive ? colors.tertiary : colors[needsHelp ? "error" : PHASE_COLORS[status.phase]]}
      title={t("paymentTerminal.title")}
      testID="pos-payment-terminal"
      section="sumup"
      maxWidth={{ portrait: 420, landscape: 720 }}
      onOpen={open}
      onReread={() => setNow(Date.now())}
      renderBody={(ctx, { vertical }) => (
        <PosDialogTwoColumnBody
          ctx={ctx}
          // Only readers that the card service drives send messages over the internet.
          vertical={vertical || status.cardVariant === "lite"}
          header={
            <>
              <SurplusCharges charges={status.surplusCharges} />
              <Header status={status} />
            </>
          }
          left={<Reader status={status} now={now} />}
          right={status.cardVariant !== "lite" && <Messages iot={status.iot} now={now} />}
          footer={
            <>
              <ErrorText variant="bodySmall" text={problem || ""} />
              <StatusButtons>
                <Button
                  mode="outlined"
                  disabled={!status.configured || status.polling}
                  onPress={refresh}
                  testID="payment-terminal-refresh"
                >
                  {t("paymentTerminal.refresh")}
                </Button>
              </StatusButtons>
            </>
          }
        />
      )}
    />
  );
}

/** Only a person can give the money back, and say that it was done. */
function SurplusCharges({ charges }: { charges: SumUpStatus["surplusCharges"] }) {
  const { t } = use(LocaleContext);
  const { colors } = useAppTheme();
  // Without charges the whole column goes, title included. Pressing the button changes nothing in
  // this component: an entry disappears once the service reports a status without it.
  if (charges.length === 0) return null;
  return (
    <StatusColumn title={t("paymentTerminal.surplusTitle")}>
      {charges.map(({ id, receiptId, amountMinor, currency }) => {
        const amount = formatMoney(fromCents(amountMinor), { currency });
        return (
          <Fragment key={id}>
            <StatusHint color={colors.error}>{t("paymentTerminal.surplus", { receiptId, amount })}</StatusHint>
            <StatusButtons>
              <Button
                mode="outlined"
                accessibilityLabel={t("paymentTerminal.surplusDoneFor", { receiptId })}
                onPress={() => dismissSurplusCharge(id)}
                testID="payment-terminal-surplus-done"
              >
                {t("paymentTerminal.surplusDone")}
              </Button>
            </StatusButtons>
          </Fragment>
        );
      })}
    </StatusColumn>
  );
}

function Header({ status: { configured, merchantCode, readers } }: { status: SumUpStatus }) {
  const { t } = use(LocaleContext);
  // A dash stands for a configured account whose merchant code is empty, as opposed to the text
  // for one that is not configured.
  const merchant = configured ? merchantCode || "—" : t("paymentTerminal.notConfigured");
  return (
    <StatusColumn>
      <StatusLine label={t("paymentTerminal.merchant")} value={merchant} />
      <StatusLine label={t("paymentTerminal.readersPaired", { count: readers.length })} />
    </StatusColumn>
  );
}

function Reader({ status, now }: { status: SumUpStatus; now: number }) {
  const { t } = use(LocaleContext);
  const { configured, readerId, readerName, readerModel } = status;
  const fallbackTitle = t("sumup.readerStatus.fallbackTitle");
  // Without a reader, the hint depends on how far the setup has come: choose a reader if the
  // account is configured, else configure it first.
  if (!readerId) {
    const hint = t(configured ? "paymentTerminal.noPrimaryReaderHint" : "paymentTerminal.configureHint");
    return (
      <StatusColumn title={fallbackTitle}>
        <StatusHint>{hint}</StatusHint>
      </StatusColumn>
    );
  }
  // A reader may be chosen before its status is known. The empty object lets the name and model
  // appear already, with dashes for the rest.
  const live = status.readerStatus ?? {};
  const { battery_level: level, battery_temperature: temperature, connection_type: connection = "" } = live;
  // Compared with null, not by truthiness, so that 0 counts as a value: level 0 gives "0%". Level
  // 80 at 31 degrees gives "80% (31°C)", and a missing level "— (31°C)"; without a temperature,
  // the `false` is filtered out before joining.
  const battery = [level != null ? `${level}%` : "—", temperature != null && `(${temperature}°C)`];
  const firmware = live.firmware_version ?? "";
  // Each name serves as React key and as the end of a translation key, so renaming one needs a
  // matching text. Firmware gets one "v": "1.2" and "v1.2" both show as "v1.2", and an empty one
  // stays empty, to end as a dash.
  const facts = [
    ["model", readerModel],
    ["online", live.status],
    ["state", live.state],
    ["battery", battery.filter(Boolean).join(" ")],
    ["connection", CONNECTION_NAMES[connection] ?? connection],
    ["firmware", firmware && !firmware.startsWith("v") ? `v${firmware}` : firmware],
    ["lastActive", formatTimeAgo(t, live.last_activity, now)],
  ] as const;
  return (
    <StatusColumn title={readerName || fallbackTitle}>
      {facts.map(([name, value]) => (
        <Fact key={name} label={t(`sumup.readerStatus.${name}`)} value={value} />
      ))}
    </StatusColumn>
  );
}

function Messages({ iot, now }: { iot: SumUpStatus["iot"]; now: number }) {
  const { t } = use(LocaleContext);
  const { configured, phase, connected, connectedSince, lastEventAt, endpoint, clientId, lastError } = iot;
  // The rest of a key under "paymentTerminal.", so each phase that the connection can report needs
  // its own text under "mqttPhase".
  const state = configured ? `mqttPhase.${phase}` : "mqttNotConfigured";
  // Measured up to the dialog's `now`, so it stands still between rereads. A closed connection
  // shows a dash even if its start is still known.
  const connectedFor = connected && connectedSince ? formatDuration(now - connectedSince) : "—";
  const lastEvent = lastEventAt ? formatTimeAgo(t, lastEventAt, now) : t("paymentTerminal.mqttNever");
  return (
    <StatusColumn title={t("paymentTerminal.mqttTitle")}>
      <Fact label={t("paymentTerminal.mqttStatus")} value={t(`paymentTerminal.${state}`)} />
      <Fact label={t("paymentTerminal.mqttEndpoint")} value={endpoint} />
      <Fact label={t("paymentTerminal.mqttClientId")} value={clientId} />
      <Fact label={t("paymentTerminal.mqttConnectedFor")} value={connectedFor} />
      <Fact label={t("paymentTerminal.mqttLastEvent")} value={lastEvent} />
      {lastError && <Fact label={t("paymentTerminal.mqttError")} value={lastError} />}
    </StatusColumn>
  );
}

/**
 * Takes undefined and empty text alike, which spares the callers their own check. The colon is
 * added here, so the translated labels come without one.
 */
function Fact({ label, value }: { label: string; value: string | undefined }) {
  return <StatusLine label={`${label}:`} value={value || "—"} />;
}
