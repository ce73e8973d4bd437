/*
 * Wraps the native SumUp module, so that its callers meet one error when it is missing and find
 * each step in the log. Apart from the availability check and the logout, every call goes through
 * requireModule. Results are passed on as the module gives them, except for a login, which is
 * judged here, and a checkout request, whose gaps are filled in first.
 */
import { errorMessage, toNumberOrNull, toText, trimmedText } from "../../base/values";
import { nativeModule } from "../../platform/platform";
import type {
  MerchantSdkCheckoutRequest,
  MerchantSdkCheckoutResult,
  MerchantSdkLoginResult,
  MerchantSdkStatus,
  SumUpMerchantModule,
} from "../../platform/sumup-merchant";
import { CardPaymentError } from "../card-errors";
import { redactSecret, sumupLog, sumupWarn } from "../log";

export type { MerchantSdkCheckoutRequest, MerchantSdkCheckoutResult, MerchantSdkStatus };

export function isMerchantSdkNativeAvailable(): boolean {
  // The empty object makes a missing module fail the test below, where "in" on undefined would
  // throw.
  const module = nativeModule("SumUpMerchant") ?? {};
  return ["login", "checkout", "isLoggedIn"].every((method) => method in module);
}

function requireModule(): SumUpMerchantModule {
  const module = nativeModule("SumUpMerchant");
  if (module && isMerchantSdkNativeAvailable()) return module;
  throw new CardPaymentError("checkout.liteNativeUnavailable", "Lite/Air native module is unavailable");
}

/**
 * One sign of success is enough. Number() lets a resultCode of "1" count like 1, and turns a
 * missing one into NaN, which doesn't match.
 */
function isLoginSuccessful({ status, loggedIn, resultCode }: MerchantSdkLoginResult): boolean {
  return (
    ["SUCCESSFUL", "SUCCESS"].includes(toText(status).toUpperCase()) || loggedIn === true || Number(resultCode) === 1
  );
}

/** Resolves when the user has finished the login on the module's own screen. */
export async function loginMerchantSdk(affiliateKey: string, accessToken?: string): Promise<MerchantSdkLoginResult> {
  const module = requireModule();
  // The log learns only whether there is a token, not the token itself.
  const hasAccessToken = trimmedText(accessToken) !== "";
  sumupLog("[SumUp Lite] SDK login start", { affiliateKey: redactSecret(affiliateKey), hasAccessToken });
  sumupLog("[SumUp Lite] opening SumUp LoginActivity — complete login on the device UI; waiting for result…");
  try {
    const result = await module.login(affiliateKey, accessToken ?? null);
    sumupLog("[SumUp Lite] SDK login result", result);
    // The module's own state outranks the result: if it is logged in, even a result that looks
    // like a failure is returned as SUCCESSFUL.
    if (await module.isLoggedIn()) return { ...result, loggedIn: true, status: "SUCCESSFUL" };
    if (result && isLoginSuccessful(result)) return result;
    sumupWarn("[SumUp Lite] SDK login not successful", result);
    const code = `resultCode=${toText(result?.resultCode) || "?"}`;
    // The most telling text wins: the message, then the status, and only then the bare code.
    const detail = trimmedText(result?.message) || trimmedText(result?.status) || code;
    throw new CardPaymentError("checkout.liteLoginFailed", "SumUp SDK login failed: {{detail}}", { detail });
  } catch (error) {
    const { code, userInfo } = error as { code?: unknown; userInfo?: unknown };
    sumupWarn("[SumUp Lite] SDK login error", { message: errorMessage(error), code, userInfo });
    // Thrown on unchanged, since LiteReader looks for its marker in the code and the message. The
    // CardPaymentError from above passes through here as well.
    throw error;
  }
}

export async function isMerchantSdkLoggedIn(): Promise<boolean> {
  return Boolean(await requireModule().isLoggedIn());
}

export async function getMerchantSdkStatus(): Promise<MerchantSdkStatus> {
  const status = await requireModule().getStatus();
  sumupLog("[SumUp Lite] SDK status", status);
  return status;
}

export async function checkoutMerchantSdk(
  request: Partial<MerchantSdkCheckoutRequest>,
): Promise<MerchantSdkCheckoutResult> {
  const module = requireModule();
  // An empty currency becomes EUR too, because || replaces it. With ?? an explicit false survives,
  // so a caller can still have the module's success or failure screen shown.
  const sent: MerchantSdkCheckoutRequest = {
    total: toNumberOrNull(request.total) ?? 0,
    currency: request.currency || "EUR",
    foreignTransactionId: request.foreignTransactionId ?? "",
    title: request.title ?? "",
    skipSuccessScreen: request.skipSuccessScreen ?? true,
    skipFailedScreen: request.skipFailedScreen ?? true,
  };
  sumupLog("[SumUp Lite] SDK checkout start", sent);
  // An error isn't caught here: payOnModule needs it to record the attempt as failed.
  const result = await module.checkout(sent);
  sumupLog("[SumUp Lite] SDK checkout result", result);
  return result;
}

/** Without the module, nobody is logged in. */
export async function logoutMerchantSdk(): Promise<unknown> {
  if (!isMerchantSdkNativeAvailable()) return true;
  sumupLog("[SumUp Lite] SDK logout");
  return requireModule().logout();
}

export async function openMerchantCardReaderPage(): Promise<unknown> {
  const module = requireModule();
  sumupLog("[SumUp Lite] open card reader page");
  const result = await module.openCardReaderPage();
  sumupLog("[SumUp Lite] card reader page result", result);
  return result;
}

/**
 * Being async, it rejects where requireModule throws, so the catch() in checkoutReceiptLite also
 * covers a missing module.
 */
export const prepareMerchantCheckout = async (): Promise<unknown> => requireModule().prepareForCheckout();
