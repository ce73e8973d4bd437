/*
 * Builds the bytes that are signed for one transaction step and holds the curve table for signing
 * and checking. The length of the public key alone picks the curve, and with it the algorithm OID
 * inside the message. Signer and verifier must pass equal values, since one differing byte breaks
 * the signature.
 */
import { createHash } from "node:crypto";
import { encodeElement, encodeInteger, encodeOid, encodeText } from "./der";

const TRANSACTION_LOG = "0.4.0.127.0.7.3.7.1.1";

interface Curve {
  name: string;
  oid: string;
  hash: "sha256" | "sha384";
  algorithm: string;
  algorithmOid: string;
}

/** By the length of the uncompressed public point in bytes. */
export const CURVES: Record<number, Curve> = {
  65: {
    name: "brainpoolP256r1",
    oid: "1.3.36.3.3.2.8.1.1.7",
    hash: "sha256",
    algorithm: "ecdsa-plain-SHA256",
    algorithmOid: "0.4.0.127.0.7.1.1.4.1.3",
  },
  97: {
    name: "brainpoolP384r1",
    oid: "1.3.36.3.3.2.8.1.1.11",
    hash: "sha384",
    algorithm: "ecdsa-plain-SHA384",
    algorithmOid: "0.4.0.127.0.7.1.1.4.1.4",
  },
};

export interface LogEntry {
  operation: "StartTransaction" | "FinishTransaction";
  clientId: string;
  processType: string;
  processData: string;
  transactionNumber: number;
  signatureCounter: number;
  /** Unix time. */
  logTimeSeconds: number;
}

/**
 * SHA-256 whichever curve the key is on; the curve's own hash serves for signatures only.
 */
export function hashPublicKey(publicKey: Uint8Array): Buffer {
  return createHash("sha256").update(publicKey).digest();
}

/** The bytes that a TSE signs for one step of a transaction. */
export function buildLogMessage(entry: LogEntry, publicKey: Uint8Array): Buffer {
  // An uncompressed point is one byte plus two coordinates: 1 + 2 * 32 = 65 or 1 + 2 * 48 = 97.
  const curve = CURVES[publicKey.length];
  if (!curve) throw new Error(`No curve has public keys of ${publicKey.length} bytes`);
  // The elements simply follow each other without an enclosing sequence, and processData comes
  // before processType.
  return Buffer.concat([
    encodeInteger(2),
    encodeOid(TRANSACTION_LOG),
    encodeText(entry.operation, 0x80),
    encodeText(entry.clientId, 0x81),
    encodeText(entry.processData, 0x82),
    encodeText(entry.processType, 0x83),
    encodeInteger(entry.transactionNumber, 0x85),
    encodeElement(0x04, hashPublicKey(publicKey)),
    encodeElement(0x30, encodeOid(curve.algorithmOid)),
    encodeInteger(entry.signatureCounter),
    encodeInteger(entry.logTimeSeconds),
  ]);
}
