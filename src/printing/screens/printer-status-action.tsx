/*
 * Shows the state of the receipt printer and the label printers as a colored icon, with a dialog
 * for details and commands. The printer status comes from the app store, and icon and dialog draw
 * from that same object; only the TSE line follows a source of its own. Opening the dialog or
 * pressing its refresh button asks for a new status, which arrives through the store and not as a
 * result of the call. Cutting paper and opening the drawer go straight to the printing service.
 */
import { use, useEffect, useState } from "react";
import { StyleSheet, View } from "react-native";
import { LocaleContext } from "../../i18n/providers";
import type { PrinterState, ZplPrinterStatus } from "../../storage/app-state";
import type { ThemeColors } from "../../theme/kit-theme";
import { STATUS_WARNING_COLOR } from "../../theme/palettes";
import { getTseStatus, onTseStatusChange } from "../../tse/service";
import { ErrorText } from "../../widgets/error-text";
import { Button, Text, useAppTheme } from "../../widgets/kit";
import { PosDialogTwoColumnBody } from "../../widgets/pos-dialog-two-column-body";
import { StatusAction, useGrace } from "../../widgets/status-action";
import {
  StatusButtons,
  StatusColumn,
  StatusHeading,
  StatusHint,
  StatusLine,
  useStatusTime,
} from "../../widgets/status-lines";
import { useAppStore } from "../../widgets/use-app-store";
import {
  cutPaper,
  formatZplLiveStatus,
  PRINTER_POLL_MS,
  pulseDrawer,
  refreshPrinterStatus,
  zplStatusColor,
} from "../service";

/**
 * The order of the cases is the order of urgency: nothing set up, then broken, then a warning,
 * then healthy. With the paper near its end and the cover open, the icon has the error color, as
 * the cover is checked first.
 */
function printerIconColor(status: PrinterState, isRecent: boolean, colors: ThemeColors): string {
  const { configured, connected, online, phase, coverOpen, paper } = status;
  // A label printer counts unless it is switched off explicitly; an undefined enabled is taken as
  // on.
  const labelPrinters = status.zplPrinters.filter(({ enabled }) => enabled !== false);
  if (!configured && labelPrinters.length === 0) return colors.onSurfaceVariant;
  // A receipt printer that merely isn't connected is not broken by this rule. It gets the plain
  // color further down, once the grace has passed.
  const isBroken = phase === "error" || coverOpen || paper === "end" || (connected && !online);
  const isLabelPrinterBroken = labelPrinters.some((each) => each.phase === "error" || (each.connected && !each.online));
  // The fields of the receipt printer count only when one is configured. Otherwise its leftover or
  // initial values could color the icon of a till that has label printers alone.
  if ((configured && isBroken) || isLabelPrinterBroken) return colors.error;
  const isConnecting = labelPrinters.some((each) => each.phase === "connecting");
  if ((configured && paper === "near_end") || isConnecting) return STATUS_WARNING_COLOR;
  // The grace covers the receipt printer only. Disconnected but recently fine, it keeps the
  // primary color; one label printer that is not connected turns the icon to the plain color at
  // once, however recent its last answer. Without label printers, every() is true and the receipt
  // printer decides alone.
  const isHealthy = !configured || (connected && online) || isRecent;
  return isHealthy && labelPrinters.every((each) => each.connected && each.online) ? colors.primary : colors.onSurface;
}

/** Tells in the app bar whether receipts and labels come out of their printers. */
export function PrinterStatusAction() {
  const { t } = use(LocaleContext);
  const { colors } = useAppTheme();
  const status = useAppStore((state) => state.printer);
  // Longer than one poll interval, because the last good answer is regularly that old just before
  // the next one arrives; a grace of exactly one interval would leave no time for the answer
  // itself.
  const isRecent = useGrace(status.lastOkAt, 1.5 * PRINTER_POLL_MS);
  return (
    <StatusAction
      icon="printer"
      color={printerIconColor(status, isRecent, colors)}
      title={t("printerStatus.title")}
      testID="pos-printer"
      dialogName="printer"
      section="printer"
      maxWidth={{ portrait: 380, landscape: 580 }}
      onOpen={refresh}
      renderBody={(ctx, { vertical }) => (
        <PosDialogTwoColumnBody
          ctx={ctx}
          vertical={vertical}
          left={<Connection status={status} />}
          right={<Condition status={status} />}
          footer={
            <>
              <LabelPrinters printers={status.zplPrinters} />
              <Buttons status={status} />
            </>
          }
        />
      )}
    />
  );
}

/**
 * Errors are dropped here on purpose of the signature: both users are press or open handlers that
 * await nothing, and a rejection would otherwise stay unhandled.
 */
const refresh = () => void refreshPrinterStatus().catch(() => {});

/** Without the port, which no one asks for; a Bluetooth or USB address is a name as a whole. */
function toShownAddress(address: string): string {
  // "printer:9100" becomes "printer", and an address without a colon stays whole. The prefixes are
  // tested first, since cutting at the first colon would leave nothing but "BLE", "BT" or "USB".
  return /^(BLE|BT|USB):/i.test(address) ? address : address.split(":")[0]!;
}

/**
 * A running connection attempt goes first, even if connected and online still hold values from
 * before. "Offline" means there is some trace of the printer: a connection, a failed phase or an
 * error text. With none of these it is "disconnected"; both have the error color.
 */
function describeConnection({ phase, connected, online, lastError }: PrinterState, colors: ThemeColors) {
  if (phase === "connecting") return { key: "printerStatus.connecting", color: STATUS_WARNING_COLOR };
  if (connected && online) return { key: "printerStatus.online", color: colors.primary };
  const isOffline = connected || phase === "error" || Boolean(lastError);
  return { key: isOffline ? "printerStatus.offline" : "printerStatus.disconnected", color: colors.error };
}

function Connection({ status }: { status: PrinterState }) {
  const { t } = use(LocaleContext);
  const { colors } = useAppTheme();
  const toTime = useStatusTime();
  // The address and the connection status are shown only for a configured printer. Without one,
  // the address line says so and a hint on setting it up follows, but the time of the last update
  // and the last error appear either way.
  const { configured, productName, admin, location, ip, lastOkAt, lastError } = status;
  const { key, color } = describeConnection(status, colors);
  return (
    <StatusColumn title={productName || t("printerStatus.connectionTitle")}>
      {admin !== "" && <StatusLine label={t("printerStatus.admin")} value={admin} />}
      {location !== "" && <StatusLine label={t("printerStatus.location")} value={location} />}
      <StatusLine
        label={t("printerStatus.server")}
        value={configured ? toShownAddress(ip) : t("printerStatus.notConfigured")}
      />
      {configured && <StatusLine label={t("printerStatus.status")} value={t(key)} color={color} />}
      <StatusLine label={t("printerStatus.lastUpdate", { time: toTime(lastOkAt) })} />
      {!configured && <StatusHint>{t("printerStatus.configureHint")}</StatusHint>}
      <ErrorText variant="bodySmall" text={lastError ?? ""} />
    </StatusColumn>
  );
}

function Condition({ status: { connected, coverOpen, paper, drawerOpen } }: { status: PrinterState }) {
  const { t } = use(LocaleContext);
  const { colors } = useAppTheme();
  if (!connected) {
    // What it said last, or never said, would send the cashier looking in the wrong place.
    return (
      <StatusColumn title={t("printerStatus.statusTitle")}>
        {["cover", "paper", "drawer"].map((name) => (
          <StatusLine key={name} label={t(`printerStatus.${name}`)} value="—" />
        ))}
        <PrinterTse />
      </StatusColumn>
    );
  }
  // Needs an entry for every value that paper can have, as the lookup below reads key and color
  // without a check. An undefined color leaves the line without one of its own.
  const paperStates = {
    ok: { key: "printerStatus.paperOk", color: undefined },
    near_end: { key: "printerStatus.paperNearEnd", color: STATUS_WARNING_COLOR },
    end: { key: "printerStatus.paperEnd", color: colors.error },
  };
  return (
    <StatusColumn title={t("printerStatus.statusTitle")}>
      <StatusLine
        label={t("printerStatus.cover")}
        value={t(coverOpen ? "printerStatus.coverOpen" : "printerStatus.coverOk")}
        color={coverOpen ? colors.error : undefined}
      />
      <StatusLine label={t("printerStatus.paper")} value={t(paperStates[paper].key)} color={paperStates[paper].color} />
      <StatusLine
        label={t("printerStatus.drawer")}
        value={t(drawerOpen ? "printerStatus.drawerOpen" : "printerStatus.drawerClosed")}
      />
      <PrinterTse />
    </StatusColumn>
  );
}

function PrinterTse() {
  const { t } = use(LocaleContext);
  const { colors } = useAppTheme();
  // The function itself is passed, so React calls it once for the first render and not on each
  // one. Later values come through the subscription below, and what that returns is run as its
  // cleanup on unmount.
  const [status, setStatus] = useState(getTseStatus);
  useEffect(() => onTseStatusChange(setStatus), []);
  const { cloudConfigured, epsonDetected, epsonProbeState, epsonConfigured, brand, bsiCertId } = status;
  // No line at all when a cloud TSE is configured, or when nothing was detected and no probe has
  // begun. Past this point, an undetected module is either being probed or was not found.
  if (cloudConfigured || (!epsonDetected && epsonProbeState === "idle")) return null;
  const label = t("printerStatus.tse");
  if (!epsonDetected) {
    const key = epsonProbeState === "probing" ? "printerStatus.tseChecking" : "printerStatus.tseNotDetected";
    return <StatusLine label={label} value={t(key)} color={colors.onSurfaceVariant} />;
  }
  // Either part may be missing: with only a brand the value ends in "(brand)", and with neither
  // the parentheses are left out too.
  const module = [brand, bsiCertId].filter(Boolean).join(" · ");
  const state = t(epsonConfigured ? "printerStatus.tseActive" : "printerStatus.tseAvailable");
  return (
    <StatusLine
      label={label}
      value={module ? `${state} (${module})` : state}
      color={epsonConfigured ? colors.primary : STATUS_WARNING_COLOR}
    />
  );
}

/**
 * Gets all label printers, including those switched off, which the icon color leaves out. An empty
 * list draws nothing, so that no heading stands alone.
 */
function LabelPrinters({ printers }: { printers: readonly ZplPrinterStatus[] }) {
  const { t } = use(LocaleContext);
  if (printers.length === 0) return null;
  return (
    <StatusColumn title={t("printerStatus.zplPrintersSection", { count: printers.length })}>
      {printers.map((printer) => (
        <LabelPrinter key={printer.id} printer={printer} />
      ))}
    </StatusColumn>
  );
}

function LabelPrinter({ printer }: { printer: ZplPrinterStatus }) {
  const { t } = use(LocaleContext);
  const theme = useAppTheme();
  const toTime = useStatusTime();
  // An empty transport is shown as BLE further down, and a printer without a name is headed by its
  // id.
  const { name, id, transport, target, productName, serial, firmware, lastOkAt } = printer;
  // An empty serial or firmware stays empty instead of getting its prefix, so the filter removes
  // it: product "A" with firmware "1" and no serial gives "A · FW: 1".
  const device = [productName, serial && `SN: ${serial}`, firmware && `FW: ${firmware}`].filter(Boolean).join(" · ");
  return (
    <View style={[styles.card, { borderColor: theme.colors.outlineVariant }]} testID={`printer-status-label-${id}`}>
      <View style={styles.cardHead}>
        <StatusHeading>{name || id}</StatusHeading>
        <Text variant="labelSmall">{(transport || "ble").toUpperCase()}</Text>
      </View>
      {target !== "" && (
        <StatusHint>
          {t("printerStatus.zplTarget")} {target}
        </StatusHint>
      )}
      {device !== "" && <StatusHint>{device}</StatusHint>}
      <StatusLine
        label={t("printerStatus.status")}
        value={formatZplLiveStatus(printer, t)}
        color={zplStatusColor(printer, theme)}
      />
      <StatusHint>{t("printerStatus.lastUpdate", { time: toTime(lastOkAt) })}</StatusHint>
    </View>
  );
}

function Buttons({ status }: { status: PrinterState }) {
  const { t } = use(LocaleContext);
  const { configured, connected, online, phase, zplPrinters } = status;
  // Speaks of the receipt printer alone, as cutting and the drawer are its business. With only a
  // label printer set up, both commands are disabled while refreshing remains possible.
  const isReady = configured && connected && online;
  return (
    <StatusButtons>
      <CommandButton name="cut" run={cutPaper} isReady={isReady} />
      <CommandButton name="pulseDrawer" run={pulseDrawer} isReady={isReady} />
      <Button
        mode="outlined"
        disabled={(!configured && zplPrinters.length === 0) || phase === "connecting"}
        onPress={refresh}
        testID="printer-status-refresh"
      >
        {t("printerStatus.refresh")}
      </Button>
    </StatusButtons>
  );
}

interface CommandButtonProps {
  name: "cut" | "pulseDrawer";
  /**
   * The result is ignored; a failure has to come as a rejected promise to be caught and logged.
   */
  run: () => Promise<unknown>;
  isReady: boolean;
}

function CommandButton({ name, run, isReady }: CommandButtonProps) {
  const { t } = use(LocaleContext);
  // Each button has its own flag, so a running cut blocks a second cut but not the drawer.
  const [isRunning, setIsRunning] = useState(false);
  const press = async () => {
    setIsRunning(true);
    // The catch sits before the reset, so a failed command frees the button again just like a
    // successful one. The cashier sees no message from here; the error goes to the console.
    await run().catch((error) => console.warn(`[PrinterStatusAction] ${name} error:`, error));
    setIsRunning(false);
  };
  return (
    <Button mode="outlined" disabled={!isReady || isRunning} onPress={press} testID={`printer-status-${name}`}>
      {t(`printerStatus.${name}`)}
    </Button>
  );
}

/**
 * The border color of a card is missing here because it depends on the theme, which is known only
 * inside a component; LabelPrinter adds it.
 */
const styles = StyleSheet.create({
  card: { gap: 2, padding: 8, borderWidth: 1, borderRadius: 8 },
  cardHead: { flexDirection: "row", justifyContent: "space-between", gap: 8 },
});
