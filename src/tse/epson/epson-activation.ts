/*
 * Brings an Epson TSE into use for one cash register: probe, set-up if it is still uninitialized,
 * registration of the client, setting the clock, and a second probe for the result. The order is
 * needed because the later logins use the PINs that the set-up puts in force. It can be run again
 * after a failure: a TSE that is set up and a client that is registered are left as they are.
 */
import type { EpsonTseSnapshot } from "../types";
import {
  type EpsonSetUpCredentials,
  epsonEnsureClientRegistered,
  epsonSetUp,
  epsonSyncTime,
  getCachedEpsonSecretKey,
  resolveSecretKey,
} from "./epson-login";
import { type EpsonEndpoint, EpsonTseError, resolveEpsonPort } from "./epson-requests";
import { probePrinterForEpsonTse } from "./epson-snapshot";

export interface EpsonActivationRequest extends EpsonSetUpCredentials {
  clientId: string;
  secretKey: string;
  /** Called as soon as the TSE may have taken over the credentials, while later steps can still fail. */
  onCredentialsSet?: () => void;
}

export interface EpsonTseActivationResult {
  didSetUp: boolean;
  registeredNow: boolean;
  /**
   * Null if no admin PIN was given, so the list was never read; an empty list would mean that it
   * was.
   */
  registeredClients: string[] | null;
  secretKeyUsed: string;
  snapshot: EpsonTseSnapshot | null;
}

export async function epsonProvisionAndActivate(
  endpoint: EpsonEndpoint,
  request: EpsonActivationRequest,
): Promise<EpsonTseActivationResult> {
  const { clientId, secretKey, adminPin, timeAdminPin } = request;
  const host = endpoint.host.trim();
  if (!host) throw new Error("Printer IP is required");
  if (!clientId.trim()) throw new Error("POS Client ID is required");
  if (!timeAdminPin.trim()) throw new Error("TimeAdmin PIN is required");

  const probe = await probePrinterForEpsonTse(endpoint, undefined, false);
  if (!probe.printerReachable) {
    throw new Error(`Printer ${host}:${resolveEpsonPort(endpoint.port)} is not reachable`);
  }
  if (!probe.tseAvailable) throw new Error(`No Epson TSE detected on printer (${probe.code})`);

  // Without a snapshot the TSE counts as set up already, so its credentials are not touched.
  const didSetUp = probe.snapshot?.tseInitializationState === "UNINITIALIZED";
  if (didSetUp) await setUp(endpoint, request);
  const registration = adminPin.trim()
    ? await epsonEnsureClientRegistered(endpoint, clientId, adminPin, secretKey)
    : { registeredClients: null, registeredNow: false };
  await epsonSyncTime(endpoint, { clientId, timeAdminPin, secretKey });
  const { snapshot } = await probePrinterForEpsonTse(endpoint);
  // The login for the clock has just cached the key that worked, which may differ from the one in
  // the request.
  const secretKeyUsed = getCachedEpsonSecretKey(endpoint) ?? resolveSecretKey(secretKey);
  return { didSetUp, ...registration, secretKeyUsed, snapshot };
}

async function setUp(endpoint: EpsonEndpoint, request: EpsonActivationRequest): Promise<void> {
  // With one of the three blank, epsonSetUp throws before it sends anything, so the credentials
  // can't have changed. With all three, a timeout leaves that open and the callback is called.
  const isComplete = [request.puk, request.adminPin, request.timeAdminPin].every((secret) => secret.trim());
  try {
    await epsonSetUp(endpoint, request);
  } catch (error) {
    // Without the TSE's own refusal nobody knows whether the new PUK and PINs are in force.
    if (isComplete && !(error instanceof EpsonTseError)) request.onCredentialsSet?.();
    throw error;
  }
  request.onCredentialsSet?.();
}
