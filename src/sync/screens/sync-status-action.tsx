/*
 * Shows the sync state as a coloured cloud in the app bar and, in the dialog behind it, as two
 * columns of details with controls below. All parts read one status object, taken from the app
 * store and handed down as a prop. The controls don't change that object themselves: they call the
 * sync service, and what they show follows the store.
 */
import { use } from "react";
import { LocaleContext } from "../../i18n/providers";
import type { SyncState, SyncWorkerSnapshot } from "../../storage/app-state";
import type { ThemeColors } from "../../theme/kit-theme";
import { STATUS_WARNING_COLOR } from "../../theme/palettes";
import { ErrorText } from "../../widgets/error-text";
import { Button, useAppTheme } from "../../widgets/kit";
import { PosDialogTwoColumnBody } from "../../widgets/pos-dialog-two-column-body";
import { StatusAction, useGrace } from "../../widgets/status-action";
import { StatusButtons, StatusColumn, StatusLine, useStatusTime } from "../../widgets/status-lines";
import { Switch } from "../../widgets/switch";
import { useAppStore } from "../../widgets/use-app-store";
import { explainSyncFailure } from "../failure-texts";
import { INIT_POLL_MS, runSyncCycle, setSyncEnabled } from "../service";
import { SyncClearButton } from "./sync-clear-button";

/**
 * Each pair holds the worker's id, used for the snapshot and the test id, and the name's
 * translation key. They differ in number, as in "order" and "orders". The const assertion keeps
 * the literal types, with which both lookups can be checked.
 */
const WORKERS = [
  ["init", "init"],
  ["category", "categories"],
  ["product", "products"],
  ["customer", "customers"],
  ["deleted", "deleted"],
  ["images", "images"],
  ["order", "orders"],
] as const;

/**
 * The first match wins, from worst to best. An error outranks everything, and a till without a
 * server looks muted rather than faulty.
 */
function syncIconColor(status: SyncState, isRecent: boolean, colors: ThemeColors): string {
  const { error, configured, enabled, counts, sse } = status;
  if (error) return colors.error;
  if (!configured) return colors.onSurfaceVariant;
  // Pictures that are still missing outrank a live stream: with 3 pending and the stream
  // connected, the icon keeps the warning colour.
  if (!enabled || counts.pendingPictures > 0) return STATUS_WARNING_COLOR;
  // A stream that is reconnecting still counts as good, so a short break does not make the icon
  // flicker. Without a stream, a recent success is enough.
  return sse.connected || sse.state === "reconnecting" || isRecent ? colors.primary : colors.onSurface;
}

/** Tells in the app bar whether the shop's goods are up to date. */
export function SyncStatusAction() {
  const { t } = use(LocaleContext);
  const { colors } = useAppTheme();
  const status = useAppStore((state) => state.sync);
  // Half an interval of slack on top of the poll: if polls came every 60 seconds, a success would
  // count as recent for 90. With exactly one interval, a slightly late poll would already change
  // the colour.
  const isRecent = useGrace(status.lastOkAt, 1.5 * INIT_POLL_MS);
  return (
    <StatusAction
      icon={status.configured ? "cloud-outline" : "cloud-off-outline"}
      color={syncIconColor(status, isRecent, colors)}
      title={t("syncStatus.title")}
      testID="pos-sync-status"
      section="sync"
      dialogName="sync"
      maxWidth={{ portrait: 380, landscape: 640 }}
      renderBody={(ctx, { vertical }) => (
        <PosDialogTwoColumnBody
          ctx={ctx}
          vertical={vertical}
          left={<Summary status={status} />}
          right={<Workers status={status} />}
          footer={
            <>
              <ErrorText
                variant="bodySmall"
                text={status.error ?? ""}
                explanation={explainSyncFailure(status.error, status.host)}
              />
              <Controls status={status} />
            </>
          }
        />
      )}
    />
  );
}

function Summary({ status }: { status: SyncState }) {
  const { t } = use(LocaleContext);
  const toTime = useStatusTime();
  const { configured, host, port, mandantId, lastInit, lastOkAt, counts } = status;
  // Gives a dash for null, for blank text and for any value while no server is configured. That is
  // why the fallback "1" for a blank mandant id appears only on a configured till.
  const known = (text: string | null) => (configured && text?.trim()) || "—";
  return (
    <StatusColumn>
      <StatusLine
        label={t("syncStatus.server")}
        value={configured ? `${host}:${port}` : t("syncStatus.notConfigured")}
      />
      <StatusLine label={t("syncStatus.mandantId", { id: known(mandantId.trim() || "1") })} />
      <StatusLine label={t("syncStatus.companyName", { name: known(lastInit.companyName) })} />
      <StatusLine label={t("syncStatus.version", { version: known(lastInit.version) })} />
      <StatusLine label={t("syncStatus.lastUpdate", { time: toTime(lastOkAt) })} />
      <StatusLine label={t("syncStatus.categories", { count: counts.categories })} />
      <StatusLine label={t("syncStatus.products", { count: counts.products })} />
      <StatusLine label={t("syncStatus.customers", { count: counts.customers })} />
      <StatusLine
        label={`${t("syncStatus.pictures", { count: counts.pictures })} · ${t("syncStatus.pending", { count: counts.pendingPictures })}`}
      />
    </StatusColumn>
  );
}

/**
 * Queued is tested before running, so a worker that runs and is due again reads as queued. An
 * error shows only once the worker neither runs nor waits. A worker without a snapshot counts as
 * idle.
 */
function workerStateKey(worker: SyncWorkerSnapshot | undefined): string {
  if (worker?.pendingRerun) return "syncStatus.syncerQueued";
  if (worker?.running) return "syncStatus.syncerRunning";
  return worker?.lastError ? "syncStatus.syncerError" : "syncStatus.syncerIdle";
}

function Workers({ status: { syncers, sse } }: { status: SyncState }) {
  const { t } = use(LocaleContext);
  const { colors } = useAppTheme();
  const toTime = useStatusTime();
  // The order worker may have no snapshot yet; that counts as nothing pending and hides the line
  // below.
  const pendingOrders = syncers.order?.pendingCount ?? 0;
  return (
    <StatusColumn>
      {WORKERS.map(([id, nameKey]) => (
        <StatusLine
          key={id}
          label={t(workerStateKey(syncers[id]), { name: t(`syncStatus.syncerNames.${nameKey}`) })}
          testID={`sync-status-worker-${id}`}
        />
      ))}
      <StatusLine label={t("syncStatus.stream", { status: t(`syncStatus.streamStates.${sse.state}`) })} />
      <StatusLine label={t("syncStatus.lastHeartbeat", { time: toTime(sse.lastHeartbeatAt) })} />
      {pendingOrders > 0 && (
        <StatusLine label="" value={t("syncStatus.ordersPending", { count: pendingOrders })} color={colors.onSurface} />
      )}
    </StatusColumn>
  );
}

/**
 * Clearing needs only a configured server, so it also works while sync is switched off. Syncing
 * now needs both. A rejected cycle is dropped at the button, since the error text above is drawn
 * from the status and not from this call.
 */
function Controls({ status: { configured, enabled } }: { status: SyncState }) {
  const { t } = use(LocaleContext);
  return (
    <StatusButtons>
      <SyncClearButton disabled={!configured} />
      <Button
        mode="outlined"
        compact
        disabled={!configured || !enabled}
        onPress={() => void runSyncCycle().catch(() => {})}
        testID="sync-status-now"
      >
        {t("syncStatus.syncNow")}
      </Button>
      <Switch
        accessibilityLabel={t("syncStatus.title")}
        value={enabled}
        disabled={!configured}
        onValueChange={setSyncEnabled}
        testID="sync-status-enabled"
      />
    </StatusButtons>
  );
}
