/*
 * Reads the state of the Lite/Air reader from the native module and turns it into the same
 * snapshot that the other readers use. A read asks for the status, tries a login if there is a key
 * and nobody is logged in, and asks again after it. Failures are published as lastError and
 * answered with a reason instead of being thrown. The only state is whether a login has been
 * tried, which lasts from one read to the next until forgetLogin() clears it.
 */
import { errorMessage, toNumberOrNull, trimmedText } from "../../base/values";
import { t } from "../../i18n";
import { getSumUpSettings } from "../../storage/settings/sumup";
import type { SumUpReader } from "../readers";
import type { ReaderSnapshot, SumUpRefreshResult } from "../status";
import { LITE_READER_ID } from "../transaction-store";
import { getMerchantSdkStatus, isMerchantSdkNativeAvailable, loginMerchantSdk } from "./merchant-sdk";

const RELOGIN_RETRY_MS = 1_500;

const NO_READER = {
  readers: [],
  readerId: "",
  readerName: "Lite/Air",
  readerModel: "lite",
  merchantCode: "",
  readerStatus: null,
  lastOkAt: null,
} satisfies Partial<ReaderSnapshot>;

/** The reader that the device's own module drives. */
export class LiteReader {
  private hasTriedLogin = false;

  constructor(private readonly askAgainIn: (pauseMs: number) => void) {}

  forgetLogin(): void {
    this.hasTriedLogin = false;
  }

  async read(publish: (changes: Partial<ReaderSnapshot>) => void): Promise<SumUpRefreshResult> {
    const fail = (reason: SumUpRefreshResult["reason"], lastError: string): SumUpRefreshResult => {
      publish({ ...NO_READER, lastError });
      return { ok: false, reason };
    };
    if (!isMerchantSdkNativeAvailable()) {
      return fail("native-unavailable", t("checkout.liteNativeUnavailable", "Lite/Air native module is unavailable"));
    }
    try {
      const affiliateKey = getSumUpSettings().affiliateKey.trim();
      let status = await getMerchantSdkStatus();
      // The key is tested before logInOnce, so a read without one doesn't use up the single try.
      if (!status.loggedIn && affiliateKey && (await this.logInOnce(affiliateKey))) {
        status = await getMerchantSdkStatus();
      }
      if (!status.loggedIn) {
        return fail(
          "not-logged-in",
          affiliateKey
            ? t("sumup.sdkLoggedOut", "SDK not logged in")
            : t("sumup.liteAffiliateRequired", "Affiliate key is required for Lite/Air"),
        );
      }
      const connected = Boolean(status.cardReaderConnected);
      publish(describeLiteReader(status, connected));
      return { ok: true, lite: true, connected };
    } catch (error) {
      return fail("lite-status-failed", errorMessage(error, "Lite/Air status failed"));
    }
  }

  /** It opens a screen of its own, so it never comes twice by itself, unless there was no screen to open it on. */
  private async logInOnce(affiliateKey: string): Promise<boolean> {
    if (this.hasTriedLogin) return false;
    // Set before the wait: a read that comes while the login screen is open must not open a second
    // one.
    this.hasTriedLogin = true;
    try {
      await loginMerchantSdk(affiliateKey);
      return true;
    } catch (error) {
      const { code } = error as { code?: unknown };
      // The marker may be in the error's code or in its message. Only this failure gives the try
      // back and asks for another read, 1.5 s later; until then the reader shows as not logged in.
      if (/NO_ACTIVITY/i.test(`${code ?? ""} ${errorMessage(error)}`)) {
        this.hasTriedLogin = false;
        this.askAgainIn(RELOGIN_RETRY_MS);
      }
      return false;
    }
  }
}

function describeLiteReader(
  { merchantCode, savedReader }: Awaited<ReturnType<typeof getMerchantSdkStatus>>,
  connected: boolean,
): Partial<ReaderSnapshot> {
  const serialNumber = trimmedText(savedReader?.serialNumber);
  const model = trimmedText(savedReader?.type) || "AIR";
  // A saved serial number identifies the reader even while it is away. Without one, a connected
  // reader gets LITE_READER_ID, and a disconnected one gets no id and so is left out of the list
  // below.
  const readerId = serialNumber || (connected ? LITE_READER_ID : "");
  const reader: SumUpReader = { id: readerId, name: `SumUp ${model}`, device: { model } };
  if (serialNumber) reader.serial_number = serialNumber;
  return {
    readers: readerId ? [reader] : [],
    readerId,
    readerName: readerId ? reader.name! : "Lite/Air",
    readerModel: model,
    merchantCode: trimmedText(merchantCode),
    readerStatus: {
      ...(connected ? { status: "ONLINE", state: "IDLE" } : { status: "OFFLINE", state: "DISCONNECTED" }),
      online: connected,
      battery_level: toNumberOrNull(savedReader?.batteryPercentage),
      connection_type: "btle",
    },
    lastOkAt: connected ? Date.now() : null,
    lastError: connected ? null : t("sumup.readerDisconnected", "No reader connected"),
  };
}
