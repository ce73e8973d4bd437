/*
 * Connects a till with customer displays through the shop's sync server, in whichever of two roles
 * the stored mode gives it. As a till it hands published state to the uplink and passes what
 * customers press to its listeners; as a display it checks incoming states for address and order
 * and puts them into the store. Changing the role forgets the order of states, clears what was
 * shown, queues the stop or start of till services and restarts sync. Events reach it through
 * handlers set in start and removed in stop, so it hears nothing outside that span.
 */
import { createListenerSet } from "../base/listeners";
import { runtimeSingleton } from "../base/runtime-singleton";
import {
  errorMessage,
  type JsonRecord,
  listRecords,
  toNumberOrNull,
  toRecord,
  toText,
  trimmedText,
} from "../base/values";
import { t } from "../i18n";
import { onUiRefresh, requestUiRefresh } from "../i18n/ui-refresh";
import { toFiniteNumber } from "../sales/money";
import {
  type CustomerDisplayTarget,
  dispatchCustomerDisplayState,
  dispatchCustomerDisplayTargets,
  dispatchRemoteCustomerDisplay,
  resetRemoteCustomerDisplay,
  store,
} from "../storage/app-store";
import { isTillOnly, startServices, stopServices } from "../storage/services";
import { getBaseInfoSettings } from "../storage/settings/base-info";
import {
  getCustomerDisplayTargetId,
  isCustomerDisplayMode,
  isCustomerDisplayOn,
  setCustomerDisplayMode,
  setCustomerDisplayOn,
  setCustomerDisplayTargetId,
} from "../storage/settings/customer-display";
import { isSyncConfigured, isSyncEnabled, setSyncEnabled } from "../storage/settings/sync";
import { onSettingsSaved } from "../storage/settings-store";
import {
  eventsClient,
  fetchCustomerDisplayTargets,
  onSyncUnauthorized,
  registerCustomerDisplayRole,
  restartSyncService,
  type SseConnectedPayload,
  sendCustomerDisplayCommand,
  syncWarn,
} from "../sync/service";
import { CUSTOMER_DISPLAY_ACTIONS, type CustomerDisplayAction, EXIT_ACTION, normalizeTargetForWire } from "./messages";
import { getRelayUrl } from "./relay-url";
import { readShownState } from "./remote-state";
import { StateOrder } from "./state-order";
import { DisplayUplink } from "./uplink";

/** What a customer pressed on a display. */
export interface CustomerDisplayPosAction {
  action: CustomerDisplayAction;
  /** Empty: the one that is shown. */
  receiptId: string;
  /** In euros. */
  amount: number;
}

/**
 * Both ends of the customer display: a selling till tells the displays what it shows and hears what customers press
 * there; a till that serves as display shows what it is told. The stored mode decides which end this till is.
 */
export class CustomerDisplayEngine {
  private readonly uplink = new DisplayUplink();
  private readonly order = new StateOrder();
  private readonly posActions = createListenerSet<CustomerDisplayPosAction>();
  private unsubscribes: (() => void)[] = [];
  /** Services stop and start one change of the mode after the other. */
  private following = Promise.resolve();

  /**
   * Fields are set in the order they are written, so the uplink and the listener set must stay
   * above these two. Binding lets callers pass the function around on its own.
   */
  readonly publishMainDisplayState = this.uplink.publish.bind(this.uplink);
  readonly onPosAction = this.posActions.add;

  start(): true {
    // Makes a second start harmless: the listeners of the first are removed before new ones are
    // added.
    this.stop();
    this.uplink.start();
    this.showStoredSettings();
    eventsClient.setCustomerDisplayHandler(this.handleDownlinkEvent);
    eventsClient.setConnectedHandler(this.handleConnected);
    this.unsubscribes = [
      onSettingsSaved((tag) => {
        // New sync settings may lead to another server, so an earlier answer that displays are
        // unknown no longer counts.
        if (tag === "sync") this.uplink.forgetUnsupported();
        if (tag === "sync" || tag === "customerdisplay") this.showStoredSettings();
      }),
      onUiRefresh(this.showStoredSettings),
      onSyncUnauthorized(({ source }) => this.handleUnauthorized(source)),
    ];
    // A till that was a display before it was restarted has to tell the server its role again.
    if (isCustomerDisplayMode()) void this.registerRole("customer_display");
    return true;
  }

  stop(): void {
    this.uplink.stop();
    for (const unsubscribe of this.unsubscribes) unsubscribe();
    this.unsubscribes = [];
    eventsClient.setCustomerDisplayHandler(null);
    eventsClient.setConnectedHandler(null);
  }

  /**
   * An arrow function, because it is handed over as a listener and would otherwise lose its this.
   * The terminal's own id is left out while the connection does not know it, so that no null
   * replaces an id in the store.
   */
  readonly showStoredSettings = (): void => {
    const { posterminalId } = eventsClient.getSnapshot();
    dispatchCustomerDisplayState({
      passiveMode: isCustomerDisplayMode(),
      displayOn: isCustomerDisplayOn(),
      targetTerminalId: getCustomerDisplayTargetId(),
      ...(posterminalId !== null && { selfTerminalId: posterminalId }),
    });
  };

  setMainDisplayOn(flag: boolean): void {
    setCustomerDisplayOn(flag);
    this.uplink.forgetUnsupported();
    this.uplink.flush();
  }

  /** Empty or "all" for every display. */
  setMainDisplayTarget(id: number | string): void {
    const before = normalizeTargetForWire(getCustomerDisplayTargetId());
    const target = normalizeTargetForWire(id);
    // Displays at the old address would go on showing the customer's receipt, so they are cleared
    // first. Going from "12" to "012" clears nothing, since both become 12, and neither does going
    // to all displays, which includes the old one.
    if (target !== null && target !== before) this.uplink.clear(before);
    setCustomerDisplayTargetId(target === null ? "" : trimmedText(id));
    this.uplink.forgetUnsupported();
    this.uplink.flush();
  }

  async refreshTargets(): Promise<void> {
    const url = getRelayUrl();
    if (!url) {
      dispatchCustomerDisplayTargets([]);
      dispatchCustomerDisplayState({ targetsLoading: false, targetsError: null });
      return;
    }
    dispatchCustomerDisplayState({ targetsLoading: true, targetsError: null });
    try {
      const answer = await fetchCustomerDisplayTargets(url);
      // The server may answer with a record that holds the targets or with the bare list; without
      // a targets member the answer itself is read as the list.
      const { targets = answer, selfTerminalId: named } = toRecord(answer);
      // The id the server names goes first, and that of the event connection stands in for it. It
      // is what keeps the till out of its own list.
      const selfTerminalId = toTerminalId(named) ?? eventsClient.getSnapshot().posterminalId;
      dispatchCustomerDisplayTargets(readTargets(targets, selfTerminalId));
      dispatchCustomerDisplayState({ selfTerminalId, targetsLoading: false });
    } catch (error) {
      const targetsError = errorMessage(error, t("customerDisplay.targetsFetchFailed"));
      dispatchCustomerDisplayState({ targetsLoading: false, targetsError });
    }
  }

  /** Turns displays back into tills. */
  async commandExit(target: string = getCustomerDisplayTargetId()): Promise<void> {
    const url = getRelayUrl();
    if (!url) throw new Error(t("customerDisplay.syncNotConfigured"));
    await sendCustomerDisplayCommand(url, { targetTerminalId: normalizeTargetForWire(target), action: EXIT_ACTION });
  }

  /** To the till whose state is shown. An action that gets lost can be pressed again. */
  async sendDisplayAction(
    action: CustomerDisplayAction,
    members: Omit<Partial<CustomerDisplayPosAction>, "action"> = {},
  ): Promise<void> {
    const url = getRelayUrl();
    // Does nothing on a till or without a server, and a failed request is swallowed, unlike in
    // commandExit, which lets its caller know.
    if (!isCustomerDisplayMode() || !url) return;
    const { remoteSourceTerminalId } = store.getState().customerDisplay;
    const targetTerminalId = normalizeTargetForWire(remoteSourceTerminalId);
    await sendCustomerDisplayCommand(url, { targetTerminalId, action, ...members }).catch(() => {});
  }

  enterPassiveMode(): void {
    // Checked before anything is changed, so a failure leaves the till in its old mode.
    if (!isSyncConfigured()) throw new Error(t("customerDisplay.syncMissing"));
    // Must come before the role is registered: without sync there is no relay address, and the
    // registration would silently be skipped.
    if (!isSyncEnabled()) setSyncEnabled(true);
    // A retry that is still waiting would otherwise send the till's state from a terminal that is
    // now a display.
    this.uplink.cancelTimer();
    this.changeMode(true);
    restartSyncService();
    void this.registerRole("customer_display");
  }

  /** False on a till that is no display. */
  exitPassiveMode({ notifyServer = true, immediateInit = true } = {}): boolean {
    // Several causes can ask for the exit at nearly the same time, such as two refused requests;
    // the first one does the work and the rest find a till.
    if (!isCustomerDisplayMode()) return false;
    this.changeMode(false);
    if (notifyServer) void this.registerRole("pos");
    restartSyncService({ immediateInit });
    requestUiRefresh();
    return true;
  }

  private changeMode(isDisplay: boolean): void {
    this.order.forget();
    setCustomerDisplayMode(isDisplay);
    resetRemoteCustomerDisplay();
    dispatchCustomerDisplayState({ passiveMode: isDisplay });
    // Reads the mode when its turn comes and not the argument. If a display is entered and left
    // before the first turn runs, both turns see a till and nothing is stopped. Waiting for the
    // turn before keeps a start from overtaking a stop that is still running.
    this.following = this.following.then(async () => {
      if (isCustomerDisplayMode()) await stopServices(isTillOnly);
      else startServices(isTillOnly);
    });
  }

  /** A display whose shop no longer knows it would show nothing ever again, and nobody could reach it. */
  private handleUnauthorized(source: string): boolean {
    if (!isCustomerDisplayMode()) return false;
    syncWarn("customerDisplay", "sync returned 401 Unauthorized — reverting to normal mode", { source });
    // The server is not told, as it would refuse that too. When the refusal came from the init
    // request itself, the restart is asked not to make another one at once.
    return this.exitPassiveMode({ notifyServer: false, immediateInit: source !== "init" });
  }

  private async registerRole(role: "pos" | "customer_display"): Promise<void> {
    const url = getRelayUrl();
    if (!url) return;
    try {
      await registerCustomerDisplayRole(url, { role, name: getBaseInfoSettings().locationName.trim() });
    } catch (error) {
      // Other failures are dropped here; the next connection compares the roles and registers
      // again. A refused return to "pos" needs nothing, because the till has already left display
      // mode.
      const isUnauthorized = (error as { status?: number }).status === 401;
      if (isUnauthorized && role === "customer_display") this.handleUnauthorized("register");
    }
  }

  private readonly handleConnected = ({ posterminalId, role }: SseConnectedPayload): void => {
    // Numbers from before the break say nothing about what comes now, so the first state after
    // connecting is judged afresh.
    this.order.forget();
    if (posterminalId != null) dispatchCustomerDisplayState({ selfTerminalId: posterminalId });
    if (isCustomerDisplayMode()) {
      // Runs when the server still lists this terminal under another role, for example after a
      // registration that failed.
      if (role !== "customer_display") void this.registerRole("customer_display");
    } else if (this.uplink.hasShownAnything()) this.uplink.flush();
  };

  /** Answers whether the event was used. */
  readonly handleDownlinkEvent = (event: JsonRecord, isLive = true): boolean => {
    if (!isForTerminal(event.targetTerminalId, eventsClient.getSnapshot().posterminalId)) return false;
    const action = toKeyword(event.action) || toKeyword(event.command);
    const isCommand = toKeyword(event.type) === "command";
    if (action === EXIT_ACTION || (isCommand && action === "exit")) return this.exitPassiveMode();
    if (!isCustomerDisplayMode()) return this.notifyPosAction(action, event);
    return !action && !isCommand && this.showState(event, isLive);
  };

  private notifyPosAction(action: string, event: JsonRecord): boolean {
    if (!CUSTOMER_DISPLAY_ACTIONS.has(action)) return false;
    // Members may sit in a nested data record or on the event itself, and the event wins: an
    // amount of 1 in data and 0.5 outside gives 0.5.
    const { receiptId, amount } = { ...toRecord(event.data), ...event };
    this.posActions.notify({
      action: action as CustomerDisplayAction,
      receiptId: trimmedText(receiptId),
      amount: toFiniteNumber(amount),
    });
    return true;
  }

  private showState(event: JsonRecord, isLive: boolean): boolean {
    const source = toTerminalId(event.sourceTerminalId);
    const seq = toNumberOrNull(event.seq) ?? 0;
    // Order is kept for each sending till, with those that name no id sharing one entry. A missing
    // number counts as 0. Nothing is stored for a state that is refused.
    if (!this.order.accept(toText(source ?? "default"), seq, isLive)) return false;
    dispatchRemoteCustomerDisplay({
      ...readShownState(event, store.getState().customerDisplay),
      remoteDisplayOn: event.displayOn !== false,
      remoteSourceTerminalId: source ?? undefined,
      remoteSourceTerminalName: toText(event.sourceTerminalName),
      remoteUpdatedAt: toText(event.updatedAt) || new Date().toISOString(),
      remoteSeq: seq,
    });
    return true;
  }
}

const toKeyword = (value: unknown): string => trimmedText(value).toLowerCase();

function toTerminalId(value: unknown): number | string | null {
  // Zero is a valid id, which is why the type is tested and not whether the value is truthy. Blank
  // text counts as no id.
  return typeof value === "number" || (typeof value === "string" && value.trim() !== "") ? value : null;
}

function isForTerminal(target: unknown, own: number | string | null): boolean {
  const address = trimmedText(target);
  // While the terminal does not know its own id it accepts every address, so an event is rather
  // used than lost. Ids are compared as text, so 12 matches "12".
  return address === "" || address === "all" || own === null || address === trimmedText(own);
}

function readTargets(value: unknown, own: number | string | null): CustomerDisplayTarget[] {
  return listRecords(value).flatMap(({ posterminalId, name, role, online }) => {
    const id = toTerminalId(posterminalId);
    // Entries without an id could not be addressed and are dropped together with the till itself.
    if (id === null || toText(id) === toText(own)) return [];
    return [{ posterminalId: id, name: toText(name), role: toText(role), online: online === true }];
  });
}

export const customerDisplayEngine = runtimeSingleton("customerDisplayEngine", () => new CustomerDisplayEngine());
