import { generateKeyPairSync, type KeyObject, sign } from "node:crypto";
import { encodeElement, encodeInteger, encodeOid, encodeText } from "./der";
import { buildLogMessage, CURVES, hashPublicKey, type LogEntry } from "./log-message";
import { buildTar } from "./tar";

export interface OpenTransaction {
  clientId: string;
  processType: string;
  startTime: string;
  externalTransactionId?: string;
}

export interface SignedEntry extends LogEntry {
  signature: Buffer;
}

/** What survives a restart of the TSE around it: key, counters, open transactions and the log. */
export interface SigningUnit {
  serial: Buffer;
  publicKey: Buffer;
  algorithm: string;
  certificatePem: string;
  openTransactions: Map<number, OpenTransaction>;
  log: SignedEntry[];
  start(clientId: string, processType: string, processData: string, externalTransactionId?: string): SignedEntry;
  /** Nothing when the client has no open transaction with that number. */
  finish(clientId: string, transactionNumber: number, processType: string, processData: string): SignedEntry | null;
  exportTar(): Buffer;
}

export function formatLogTime({ logTimeSeconds }: LogEntry): string {
  return new Date(logTimeSeconds * 1000).toISOString().replace(".000Z", "Z");
}

export function createSigningUnit(keyBytes: 65 | 97 = 65): SigningUnit {
  const curve = CURVES[keyBytes]!;
  const keys = generateKeyPairSync("ec", { namedCurve: curve.name });
  const publicKey = keys.publicKey.export({ format: "der", type: "spki" }).subarray(-keyBytes);
  const signBytes = (message: Uint8Array, dsaEncoding: "der" | "ieee-p1363") =>
    sign(curve.hash, message, { key: keys.privateKey, dsaEncoding });
  const certificatePem = buildCertificate(keys.publicKey, hashPublicKey(publicKey).toString("hex"), (message) =>
    signBytes(message, "der"),
  );
  const openTransactions = new Map<number, OpenTransaction>();
  const log: SignedEntry[] = [];
  let transactionCounter = 0;

  function append(step: Omit<LogEntry, "signatureCounter" | "logTimeSeconds">): SignedEntry {
    const entry = { ...step, signatureCounter: log.length + 1, logTimeSeconds: Math.floor(Date.now() / 1000) };
    const signed = { ...entry, signature: signBytes(buildLogMessage(entry, publicKey), "ieee-p1363") };
    log.push(signed);
    return signed;
  }

  return {
    serial: hashPublicKey(publicKey),
    publicKey,
    algorithm: curve.algorithm,
    certificatePem,
    openTransactions,
    log,
    start(clientId, processType, processData, externalTransactionId) {
      const transactionNumber = ++transactionCounter;
      const entry = append({ operation: "StartTransaction", clientId, processType, processData, transactionNumber });
      openTransactions.set(transactionNumber, {
        clientId,
        processType,
        startTime: formatLogTime(entry),
        ...(externalTransactionId ? { externalTransactionId } : {}),
      });
      return entry;
    },
    finish(clientId, transactionNumber, processType, processData) {
      if (openTransactions.get(transactionNumber)?.clientId !== clientId) return null;
      openTransactions.delete(transactionNumber);
      return append({ operation: "FinishTransaction", clientId, processType, processData, transactionNumber });
    },
    exportTar() {
      const messages = log.map((entry) => ({
        name: `Unixt_${entry.logTimeSeconds}_Sig-${entry.signatureCounter}_Log-Tra_No-${entry.transactionNumber}_${entry.operation.replace("Transaction", "")}_Client-${entry.clientId}.log`,
        content: encodeElement(0x30, buildLogMessage(entry, publicKey), encodeElement(0x04, entry.signature)),
      }));
      return buildTar([
        { name: "info.csv", content: Buffer.from('"description:","simulated TSE"\n') },
        { name: "tse.pem", content: Buffer.from(certificatePem) },
        ...messages,
      ]);
    },
  };
}

function buildCertificate(publicKey: KeyObject, serial: string, signBytes: (message: Uint8Array) => Buffer): string {
  const name = (commonName: string, organization: string) =>
    encodeElement(
      0x30,
      ...(
        [
          ["2.5.4.3", commonName],
          ["2.5.4.10", organization],
        ] as const
      ).map(([type, text]) => encodeElement(0x31, encodeElement(0x30, encodeOid(type), encodeText(text)))),
    );
  const ecdsaWithSha256 = encodeElement(0x30, encodeOid("1.2.840.10045.4.3.2"));
  const toBeSigned = encodeElement(
    0x30,
    encodeElement(0xa0, encodeInteger(2)),
    encodeInteger(1),
    ecdsaWithSha256,
    name("Simulated TSE CA", "Simulated Trust Centre"),
    encodeElement(0x30, encodeText("240101000000Z", 0x17), encodeText("20991231235959Z", 0x18)),
    name(serial, "Simulated TSE"),
    publicKey.export({ format: "der", type: "spki" }),
  );
  const signature = encodeElement(0x03, Buffer.from([0]), signBytes(toBeSigned));
  const base64 = encodeElement(0x30, toBeSigned, ecdsaWithSha256, signature).toString("base64");
  return ["-----BEGIN CERTIFICATE-----", ...(base64.match(/.{1,64}/g) ?? []), "-----END CERTIFICATE-----"].join("\n");
}
