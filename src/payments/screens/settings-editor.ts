/*
 * Holds the state of the card payment settings and carries out what the form's buttons ask for.
 * Typed texts live in `entries` and the stored ones in `saved`; actions check and trim the
 * entries, talk to the card service or the phone SDK, then write to storage and copy the outcome
 * into the state. Asynchronous actions go through the inherited `run` with a busy flag and a
 * failure handler. Storage has to be written before the service is restarted.
 */
import { repairPem } from "../../base/pem";
import { errorMessage, trimmedText } from "../../base/values";
import { t } from "../../i18n";
import {
  clearSumUpSettings,
  DEFAULT_SUMUP_CARD_VARIANT,
  getSumUpCardVariant,
  getSumUpReaderId,
  getSumUpSettings,
  isSumUpConfigured,
  type SumUpCardVariant,
  saveSumUpSettings,
  setSumUpCardVariant,
  setSumUpReaderId,
} from "../../storage/settings/sumup";
import { FormEditor, type FormState } from "../../widgets/form-state";
import { SumUpHttpError } from "../card-service";
import {
  isValidMerchantCode,
  isValidPairingCode,
  isValidSumUpApiKey,
  isValidSumUpWebhook,
  validateSumUpIotFields,
} from "../credential-checks";
import { findFreshPayment, refuseDuringPayment } from "../left-payments";
import {
  getMerchantSdkStatus,
  isMerchantSdkNativeAvailable,
  loginMerchantSdk,
  logoutMerchantSdk,
  openMerchantCardReaderPage,
} from "../lite/merchant-sdk";
import { sumupWarn } from "../log";
import { pickActiveReader } from "../reader-states";
import { createReader, deleteReader, listReaders, type SumUpReader, verifySumUpCredentials } from "../readers";
import { onSumUpStatusChange, restartSumUpService } from "../service";
import { listPendingSumUpTransactionsForReader } from "../transaction-store";

export const IOT_ENTRIES = ["iotEndpoint", "iotCert", "iotKey", "iotCa"] as const;
/**
 * Typed as plain strings so that `includes` accepts any entry name.
 */
const PEM_ENTRIES: readonly string[] = ["iotCert", "iotKey", "iotCa"];
/**
 * These names are also keys of the stored settings, from which `readStored` picks them. The
 * pairing code and the reader's name are missing because they exist only until a reader is added.
 */
const STORED_ENTRIES = ["merchantCode", "apiKey", "webhook", ...IOT_ENTRIES] as const;

type StoredEntryName = (typeof STORED_ENTRIES)[number];
export type SumUpEntryName = StoredEntryName | "pairingCode" | "readerName";

type BusyFlag =
  "saving" | "savingIot" | "disconnecting" | "readersLoading" | "addingReader" | "deletingReader" | "liteSdkBusy";

/**
 * Each busy flag is the name that one kind of action hands to `run`, so the views can tell a save
 * from a disconnect or a load.
 */
export interface SumUpEditorState extends FormState<SumUpEntryName>, Record<BusyFlag, boolean> {
  /** Whose view is shown. */
  cardVariant: SumUpCardVariant;
  /** In use; null: no card payments. */
  storedVariant: SumUpCardVariant | null;
  saveError: string;
  readers: SumUpReader[];
  readersError: string;
  /**
   * Empty when no reader is chosen.
   */
  activeReaderId: string;
  liteSdkLoggedIn: boolean;
  liteReaderConnected: boolean;
  liteMerchantCode: string;
}

/**
 * Gives each entry a text, so that spreading the stored ones over it yields a complete record in
 * which only the pairing code and the reader's name are sure to be empty.
 */
const NO_ENTRIES = Object.fromEntries(
  [...STORED_ENTRIES, "pairingCode", "readerName"].map((name) => [name, ""]),
) as Record<SumUpEntryName, string>;

const readStored = () => {
  const settings = getSumUpSettings();
  return Object.fromEntries(STORED_ENTRIES.map((name) => [name, settings[name]])) as Record<StoredEntryName, string>;
};

/** What can't be part of a code is dropped first: a limit of the field itself would cut off a code copied with a blank. */
const CODE_LENGTHS: { [Name in SumUpEntryName]?: number } = { merchantCode: 8, pairingCode: 9 };

/** By the HTTP status with which the service answers to an account. */
const REFUSALS: Record<number, string> = {
  401: "sumup.apiKeyRefused",
  403: "sumup.apiKeyRefused",
  404: "sumup.merchantUnknown",
};

/**
 * Goes by the saved account, not by the typed one, so the form doesn't switch views while somebody
 * edits a field. A code or key of blanks counts as missing.
 */
export function isSoloConnected({ storedVariant, saved }: SumUpEditorState): boolean {
  return storedVariant === "solo" && Boolean(saved.merchantCode.trim() && saved.apiKey.trim());
}

/** What the card payments' settings form knows and does. */
export class SumUpSettingsEditor extends FormEditor<SumUpEntryName, SumUpEditorState> {
  constructor() {
    // The same object serves as `entries` and `saved`, so a fresh form has no unsaved changes.
    const entries = { ...NO_ENTRIES, ...readStored() };
    const storedVariant = getSumUpCardVariant();
    super({
      cardVariant: storedVariant ?? DEFAULT_SUMUP_CARD_VARIANT,
      storedVariant,
      entries,
      saved: entries,
      entryErrors: {},
      saveError: "",
      snackbar: "",
      readers: [],
      readersError: "",
      activeReaderId: "",
      liteSdkLoggedIn: false,
      liteReaderConnected: false,
      liteMerchantCode: "",
      saving: false,
      savingIot: false,
      disconnecting: false,
      readersLoading: false,
      addingReader: false,
      deletingReader: false,
      liteSdkBusy: false,
    });
  }

  /** Until the answer is called, a reader that confirms its pairing shows it. */
  readonly show = (): (() => void) => {
    // Neither request is awaited: the view appears at once and fills when the answers come. Solo
    // readers are asked for only if card payments are set up.
    const { cardVariant } = this.getState();
    if (cardVariant === "lite") void this.refreshLiteSdkStatus();
    else if (isSumUpConfigured()) void this.loadReaders();
    // The listener is also called right away with the present status. As long as no readers are
    // loaded, `known` is empty and the call changes nothing.
    return onSumUpStatusChange(({ readers }) => {
      const known = this.getState().readers;
      // Only a changed status of a reader already listed counts. If the list has r1 as
      // "processing" and the service now reports another status for r1, that is news; the same
      // status again, or a reader not listed here, is not.
      const isNews = (reader: SumUpReader) =>
        readers.some(({ id, status }) => id === reader.id && status !== reader.status);
      if (!known.some(isNews)) return;
      // Mapping over the known readers keeps their order, and keeps those that the status doesn't
      // mention.
      this.setState({ readers: known.map((reader) => readers.find(({ id }) => id === reader.id) ?? reader) });
    });
  };

  readonly type = (name: SumUpEntryName, text: string): void => {
    const length = CODE_LENGTHS[name];
    // For the merchant code, "MC 12-34 567" becomes "MC1234567" and is then cut to the 8
    // characters "MC123456". Cutting first would have left only "MC 12-34". Entries without a
    // length are kept exactly as typed.
    this.changeEntry(name, length ? text.replace(/[^a-z0-9]/gi, "").slice(0, length) : text);
  };

  protected override clearFormError(): void {
    this.setState({ saveError: "" });
  }

  /**
   * The view changes in any case. The variant in use follows only if card payments are set up and
   * this device can drive the chosen kind.
   */
  readonly onCardVariantChange = (cardVariant: SumUpCardVariant): void => {
    const { saved } = this.getState();
    this.setState({ cardVariant, saveError: "" });
    // A look at the readers that only phones can drive must not end the payments on the others.
    if (isSumUpConfigured() && (cardVariant === "solo" || isMerchantSdkNativeAvailable())) {
      // Holds a text that serves as a yes or no: the affiliate key for Lite, the saved merchant
      // code and API key for Solo. If something is missing, null goes to `takeVariant` and no
      // variant is in use afterwards.
      const isUsable =
        cardVariant === "lite"
          ? getSumUpSettings().affiliateKey.trim()
          : saved.merchantCode.trim() && saved.apiKey.trim();
      this.takeVariant(isUsable ? cardVariant : null);
      if (isUsable && cardVariant === "solo") void this.loadReaders();
    }
    // Stands outside the condition above because the Lite view shows the SDK's state even when the
    // till stays with its other readers.
    if (cardVariant === "lite") void this.refreshLiteSdkStatus();
  };

  /**
   * Storage comes first, the restart last: a service restarted earlier would still find the old
   * variant.
   */
  private takeVariant(variant: SumUpCardVariant | null): void {
    if (variant) setSumUpCardVariant(variant);
    else clearSumUpSettings();
    this.setState({ storedVariant: variant });
    restartSumUpService();
  }

  /**
   * Returns cleaned copies and leaves the entries as typed. PEM texts go through `repairPem`
   * instead of a plain trim.
   */
  private trimmed<Name extends SumUpEntryName>(names: readonly Name[]): Record<Name, string> {
    const { entries } = this.getState();
    const clean = (name: Name) => (PEM_ENTRIES.includes(name) ? repairPem(entries[name]) : entries[name].trim());
    return Object.fromEntries(names.map((name) => [name, clean(name)])) as Record<Name, string>;
  }

  /**
   * Each field is false when it is fine, or else the key of its message, which is the form `check`
   * takes. Both save methods use it, so the IoT rules are the same for either button.
   */
  private iotErrors() {
    const { endpointOk, certOk, keyOk, caOk } = validateSumUpIotFields(this.getState().entries);
    return {
      iotEndpoint: !endpointOk && "sumup.iotEndpointError",
      iotCert: !certOk && "sumup.iotCertError",
      iotKey: !keyOk && "sumup.iotKeyError",
      iotCa: !caOk && "sumup.iotCaError",
    };
  }

  /** The service must accept the account before anything is stored. */
  readonly onSave = async (): Promise<void> => {
    // Taken once, before the request, so that the texts the service has accepted are the ones
    // stored, even if somebody types on in the meantime.
    const texts = this.trimmed(STORED_ENTRIES);
    const { merchantCode, apiKey, webhook } = texts;
    this.setState({ saveError: "" });
    // An empty merchant code passes here on purpose, as the check for required fields below has a
    // clearer message for it than a complaint about its format.
    const isValid = this.check({
      merchantCode: merchantCode !== "" && !isValidMerchantCode(merchantCode) && "sumup.merchantCodeError",
      apiKey: !isValidSumUpApiKey(apiKey) && "sumup.apiKeyError",
      webhook: !isValidSumUpWebhook(webhook) && "sumup.webhookError",
      ...this.iotErrors(),
    });
    if (!isValid) return;
    if (!merchantCode || !apiKey) {
      this.setState({ saveError: t("sumup.requiredFields", "Merchant code and API key are required") });
      return;
    }
    await this.run(
      "saving",
      async () => {
        // Throws if the account is refused, which skips all the steps below and leaves storage
        // untouched.
        const readers = await verifySumUpCredentials(merchantCode, apiKey);
        // Only another merchant is refused while a payment is under way; a new API key for the
        // same merchant goes through. Asked after the request, so a payment begun during it counts
        // too.
        if (merchantCode !== getSumUpSettings().merchantCode.trim()) refuseDuringPayment(findFreshPayment());
        saveSumUpSettings(texts);
        this.takeStored(texts);
        this.setState({ readers });
        // The check of the account has already brought the readers, so no second load is needed.
        // The choice is stored before `takeVariant` restarts the service, which then starts with
        // the right reader.
        this.chooseReader(readers, getSumUpReaderId());
        this.takeVariant("solo");
      },
      (error) => {
        // Errors that are no answer from the service, such as a lost connection, have no status
        // and leave both values null.
        const { status = null, body = null } = error instanceof SumUpHttpError ? error : {};
        sumupWarn("[SumUp] connect/save failed", { variant: "solo", message: errorMessage(error), status, body });
        const text = errorMessage(error, t("sumup.connectFailed", "Failed to connect SumUp account"));
        // A 401 puts the explanation on the first line and the error's own text on the second.
        // Without a status the lookup uses 0, finds nothing, and the text stands alone.
        const explanation = REFUSALS[status ?? 0];
        this.setState({ saveError: explanation ? `${t(explanation)}\n${text}` : text });
      },
    );
  };

  readonly onSaveIot = async (): Promise<void> => {
    this.setState({ saveError: "" });
    if (!this.check(this.iotErrors())) return;
    const iot = this.trimmed(IOT_ENTRIES);
    await this.run(
      "savingIot",
      async () => {
        // The account comes from `saved`, because the typed one has not been accepted by the
        // service yet and must not slip into storage along with the IoT fields.
        const { merchantCode, apiKey, webhook } = this.getState().saved;
        saveSumUpSettings({ merchantCode, apiKey, webhook, ...iot });
        this.takeStored(iot);
        this.setState({ snackbar: t("sumup.iotSaved", "IoT settings saved") });
        restartSumUpService();
      },
      (error) =>
        this.setState({ saveError: errorMessage(error, t("sumup.iotSaveFailed", "Failed to save IoT settings")) }),
    );
  };

  /** The account stays stored, so that it can be connected again. */
  readonly onDisconnect = (): Promise<void> =>
    this.run(
      "disconnecting",
      async () => {
        // Has to come first: a refusal ends the action while the variant, the entries and the
        // readers are still as they were.
        refuseDuringPayment(findFreshPayment());
        this.takeVariant(null);
        // Read again after the change, so the form shows what storage still holds. Unsaved typing,
        // the pairing code included, is dropped.
        const entries = { ...NO_ENTRIES, ...readStored() };
        this.setState({ entries, saved: entries, entryErrors: {}, saveError: "", readers: [], readersError: "" });
      },
      this.tellFailure("sumup.disconnectFailed", "Failed to disconnect"),
    );

  /**
   * Makes a failure handler for actions whose errors belong to no single field. The text is
   * translated only when the failure happens.
   */
  private tellFailure(key: string, english: string) {
    return (error: unknown) => this.setState({ snackbar: errorMessage(error, t(key, english)) });
  }

  /**
   * A failed load leaves the earlier readers in the state and only sets the error. The stored
   * reader is passed on as the preferred one.
   */
  readonly loadReaders = (): Promise<void> => {
    this.setState({ readersError: "" });
    return this.run(
      "readersLoading",
      async () => {
        const readers = await listReaders();
        this.setState({ readers });
        this.chooseReader(readers, getSumUpReaderId());
      },
      (error) =>
        this.setState({ readersError: errorMessage(error, t("sumup.loadReadersFailed", "Failed to load readers")) }),
    );
  };

  /**
   * If r2 is stored and the pick is r1, then r1 is stored and shown as active. If there is no
   * pick, the state gets an empty id but storage keeps r2. Nothing is written when the pick is
   * already stored.
   */
  private chooseReader(readers: readonly SumUpReader[], preferredId: string): void {
    const activeReaderId = pickActiveReader(readers, preferredId)?.id ?? "";
    if (activeReaderId && activeReaderId !== getSumUpReaderId().trim()) setSumUpReaderId(activeReaderId);
    this.setState({ activeReaderId });
  }

  readonly onAddReader = async (): Promise<void> => {
    const { pairingCode, readerName } = this.trimmed(["pairingCode", "readerName"]);
    // The name is measured after trimming, so blanks alone count as no name and 500 characters are
    // still accepted.
    const isValid = this.check({
      pairingCode: !isValidPairingCode(pairingCode) && "sumup.pairingCodeError",
      readerName: (!readerName || readerName.length > 500) && "sumup.readerNameError",
    });
    if (!isValid) return;
    await this.run(
      "addingReader",
      async () => {
        const reader = await createReader({ pairingCode: pairingCode.toUpperCase(), name: readerName });
        // The code is spent: whatever fails from here on, the till must know the reader.
        setSumUpReaderId(reader.id);
        // Read after the request, so that changes made while waiting for the service are not
        // overwritten with older values.
        const { readers, entries } = this.getState();
        // A reader with the same id is taken out before the new one is appended, so no id is
        // listed twice. Emptying both entries keeps the spent code from being sent again.
        this.setState({
          readers: [...readers.filter(({ id }) => id !== reader.id), reader],
          readersError: "",
          activeReaderId: reader.id,
          entries: { ...entries, pairingCode: "", readerName: "" },
          snackbar:
            reader.status === "processing"
              ? t("sumup.readerCreatedConfirm", "Reader created — confirm pairing on the device")
              : t("sumup.readerAdded", "Reader added"),
        });
        restartSumUpService();
      },
      (error) => {
        // For this request a 404 means that the code is unknown, so the message goes to the code's
        // own field. Other failures go to the snackbar.
        if (error instanceof SumUpHttpError && error.status === 404)
          this.check({ pairingCode: "sumup.pairingCodeUnknown" });
        else this.tellFailure("sumup.addReaderFailed", "Failed to add reader")(error);
      },
    );
  };

  /**
   * The id is stored before the restart, so the service comes back with the new reader.
   */
  readonly onSelectReader = (activeReaderId: string): void => {
    setSumUpReaderId(activeReaderId);
    this.setState({ activeReaderId, snackbar: t("sumup.primaryReaderUpdated", "Primary reader updated") });
    restartSumUpService();
  };

  readonly onDeleteReader = (readerId: string): Promise<void> =>
    this.run(
      "deletingReader",
      async () => {
        // Without the reader, nobody could tell any more whether that payment came to nothing.
        refuseDuringPayment(
          listPendingSumUpTransactionsForReader(readerId).find(({ stage }) => stage === "open")?.receiptId,
        );
        // The service deletes first. If that fails, the list and the stored id stay, and the
        // reader can still be used or deleted again.
        await deleteReader(readerId);
        const readers = this.getState().readers.filter(({ id }) => id !== readerId);
        const storedId = getSumUpReaderId();
        // Emptied before the choice below, so the deleted reader is no longer preferred. If r1 was
        // stored and r2 is picked from the rest, r2 gets stored; if none is left, the stored id
        // stays empty.
        if (storedId.trim() === readerId) setSumUpReaderId("");
        this.chooseReader(readers, getSumUpReaderId());
        this.setState({ readers, snackbar: t("sumup.readerRemoved", "Reader removed") });
        restartSumUpService();
      },
      this.tellFailure("sumup.removeReaderFailed", "Failed to remove reader"),
    );

  /**
   * A missing SDK or a failed question both end as null, which reads as logged out and without a
   * reader, so callers need no error handling for the status itself.
   */
  private readonly refreshLiteSdkStatus = async (): Promise<void> => {
    const status = isMerchantSdkNativeAvailable() ? await getMerchantSdkStatus().catch(() => null) : null;
    this.setState({
      liteSdkLoggedIn: status?.loggedIn === true,
      liteReaderConnected: status?.cardReaderConnected === true,
      liteMerchantCode: trimmedText(status?.merchantCode),
    });
  };

  /**
   * Returns an empty text if the key is missing, and callers stop at that. It also sets or clears
   * the form's error, so a message from an earlier try disappears once there is a key.
   */
  private readonly requireAffiliateKey = (): string => {
    const key = getSumUpSettings().affiliateKey.trim();
    const missing = t("sumup.liteAffiliateRequired", "Affiliate key is required for Lite/Air");
    this.setState({ saveError: key ? "" : missing });
    return key;
  };

  /**
   * The status is read again after the work, and the service restarted last. If the work throws,
   * both are skipped and the given failure text is at hand for the snackbar.
   */
  private runOnSdk(work: () => Promise<unknown>, failure: [key: string, english: string]): Promise<void> {
    return this.run(
      "liteSdkBusy",
      async () => {
        await work();
        await this.refreshLiteSdkStatus();
        restartSumUpService();
      },
      this.tellFailure(...failure),
    );
  }

  readonly onLiteLogin = async (): Promise<void> => {
    const affiliateKey = this.requireAffiliateKey();
    if (!affiliateKey) return;
    // The variant is taken only after the login has succeeded, so a failed login leaves the till
    // with the readers it had.
    const logIn = async () => {
      this.setState({ snackbar: t("sumup.sdkLoginWaiting", "SumUp login opened — sign in on the device screen") });
      await loginMerchantSdk(affiliateKey);
      this.takeVariant("lite");
      this.setState({ snackbar: t("sumup.sdkLoggedIn", "SDK logged in") });
    };
    await this.runOnSdk(logIn, ["sumup.connectFailed", "Failed to connect SumUp account"]);
  };

  /**
   * Puts Lite in use without a login; the affiliate key is the only condition checked here.
   */
  readonly onConnectLite = async (): Promise<void> => {
    if (!this.requireAffiliateKey()) return;
    const enable = async () => {
      this.takeVariant("lite");
      this.setState({ snackbar: t("sumup.liteConnected", "SumUp Lite/Air enabled") });
    };
    await this.runOnSdk(enable, ["sumup.connectFailed", "Failed to connect SumUp account"]);
  };

  /**
   * Ends only the SDK's session. The variant in use stays as it is.
   */
  readonly onLiteLogout = (): Promise<void> => {
    const logOut = async () => {
      await logoutMerchantSdk();
      this.setState({ snackbar: t("sumup.sdkLoggedOut", "SDK not logged in") });
    };
    return this.runOnSdk(logOut, ["sumup.disconnectFailed", "Failed to disconnect"]);
  };

  /**
   * Goes through `runOnSdk` for the sake of the steps after it: a reader connected on that page
   * then shows up in the state.
   */
  readonly onOpenCardReader = (): Promise<void> =>
    this.runOnSdk(openMerchantCardReaderPage, ["sumup.connectFailed", "Failed to connect SumUp account"]);
}
