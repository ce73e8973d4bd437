/** Answer to a started transaction. Cloud services may add members or write names with underscores; it is stored whole. */
export interface TseStartResult {
  transactionNumber?: string | number;
  transaction_number?: string | number;
  logTime?: string;
  serialNumber?: string;
  serialNumberBase64?: string;
  signatureCounter?: string | number;
  signatureValue?: string;
  signature?: string;
}

/**
 * Nothing is guaranteed to be present, so readers must cope with a missing signature or counter.
 */
export interface TseFinishResult {
  logTime?: string;
  signatureCounter?: string | number;
  signatureValue?: string;
  signature?: string;
  processType?: string;
}

/**
 * The external id may stand under either spelling, so a lookup has to consider both.
 */
export interface OpenTseTransaction {
  transactionNumber?: string | number;
  clientId?: string;
  state?: string;
  externalTransactionId?: string;
  external_transaction_id?: string;
  processType?: string;
  startTime?: string;
}

export interface TseDeviceInfo {
  /** Hexadecimal for a printer's TSE, as the service sends it for a cloud TSE. */
  serial: string;
  serialBase64: string;
  vendorType: string;
  bsiCertId: string;
  brand: string;
  bsiModuleCert: string;
  certIssuer: string;
  leafCertificate: string;
  publicKey: string;
  algorithm: string;
  timeFormat: string;
  signingTimeFormat: string;
  /**
   * Counters are text here. Comparing them by size needs a conversion first, because as text "10"
   * sorts before "9".
   */
  signatureCounter: string;
  transactionCounter: string;
  /**
   * Null can stand for a count that is not given, which 0 could not be told apart from.
   */
  createdSignatures: number | null;
  remainingSignatures: number | null;
  maxSignatures: number | null;
  maxNumberClients: string;
  maxNumberTransactions: string;
  currentNumberOfTransactions: string;
  registeredClients: string;
}

export interface TseDeviceHealth {
  tseInitializationState: string;
  tseHealth: string;
  isReplacementNeeded: boolean;
  hasPassedSelfTest: boolean;
  isTSEUnlocked: boolean;
  hasValidTime: boolean;
  timeUntilNextSelfTest: number | null;
  certificateExpirationDate: string;
  tarExportSize: number | null;
  tseCapacity: number | null;
  tseCurrentSize: number | null;
  cdcId: string;
}

/**
 * Host, port, device data and health lie flat in one object, so a member added to one part must
 * not clash with a name in another. It has no transactionCounter, so readers must not count on
 * one.
 */
export type EpsonTseSnapshot = { epsonHost: string; epsonPort: string } & Omit<TseDeviceInfo, "transactionCounter"> &
  TseDeviceHealth;
