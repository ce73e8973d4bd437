/*
 * Signs the start and finish of transactions and keeps them in a numbered log. Both steps go
 * through append, which builds the log message, signs it, records it with keep and adds a line to
 * the journal if there is one. When a unit is created, the journal's entries run through the same
 * keep, so counters and open transactions are rebuilt from the log alone. The export packs the log
 * together with a certificate that is made here.
 */
import { createPrivateKey, createPublicKey, generateKeyPairSync, type KeyObject, sign } from "node:crypto";
import { appendFileSync, existsSync, mkdirSync, readFileSync } from "node:fs";
import { dirname } from "node:path";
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
  /**
   * Stored with the entry but not signed: buildLogMessage doesn't read it.
   */
  externalTransactionId?: string;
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
  // Log times are whole seconds, so the milliseconds are zero and can be cut: 1,700,000,000
  // becomes 2023-11-14T22:13:20Z.
  return new Date(logTimeSeconds * 1000).toISOString().replace(".000Z", "Z");
}

/** Its key, then one signed entry a line. */
function openJournal(file: string, createKey: () => KeyObject): { privateKey: KeyObject; entries: SignedEntry[] } {
  if (!existsSync(file)) {
    const privateKey = createKey();
    mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
    const pem = privateKey.export({ format: "pem", type: "pkcs8" });
    // JSON escapes the line breaks of the PEM text, so the key fits on the one line that reading
    // expects first.
    appendFileSync(file, `${JSON.stringify(pem)}\n`, { mode: 0o600 });
    return { privateKey, entries: [] };
  }
  // Without the trim, the line break at the end would leave an empty last line, on which
  // JSON.parse throws.
  const [pem, ...entries] = readFileSync(file, "utf8")
    .trim()
    .split("\n")
    .map((line) => JSON.parse(line));
  return {
    privateKey: createPrivateKey(pem),
    entries: entries.map((entry) => ({ ...entry, signature: Buffer.from(entry.signature, "base64") })),
  };
}

/** With a journal file, the unit also survives the end of the process. */
export function createSigningUnit(keyBytes: 65 | 97 = 65, journalFile?: string): SigningUnit {
  const curve = CURVES[keyBytes]!;
  // An existing journal brings its own key, while the curve still follows keyBytes, so a journal
  // has to be opened with the same keyBytes each time.
  const createKey = () => generateKeyPairSync("ec", { namedCurve: curve.name }).privateKey;
  const { privateKey, entries } = journalFile
    ? openJournal(journalFile, createKey)
    : { privateKey: createKey(), entries: [] };
  const spki = createPublicKey(privateKey);
  // The uncompressed point ends the SPKI structure, so the last 65 or 97 bytes are the bare key.
  const publicKey = spki.export({ format: "der", type: "spki" }).subarray(-keyBytes);
  // Log messages carry the two signature numbers side by side at fixed width (ieee-p1363), whereas
  // a certificate needs them as DER.
  const signBytes = (message: Uint8Array, dsaEncoding: "der" | "ieee-p1363") =>
    sign(curve.hash, message, { key: privateKey, dsaEncoding });
  const certificatePem = buildCertificate(spki, hashPublicKey(publicKey).toString("hex"), (message) =>
    signBytes(message, "der"),
  );
  const openTransactions = new Map<number, OpenTransaction>();
  const log: SignedEntry[] = [];
  let startCount = 0;

  // Serves new and replayed entries alike, so it must neither sign nor write to the journal.
  function keep(entry: SignedEntry): void {
    const { operation, transactionNumber, clientId, processType, externalTransactionId } = entry;
    log.push(entry);
    // A finish may carry a lower number than the latest start: after starts 1 and 2, finishing 1
    // leaves the count at 2.
    startCount = Math.max(startCount, transactionNumber);
    if (operation === "FinishTransaction") {
      openTransactions.delete(transactionNumber);
    } else {
      const open = { clientId, processType, startTime: formatLogTime(entry) };
      openTransactions.set(transactionNumber, externalTransactionId ? { ...open, externalTransactionId } : open);
    }
  }

  // The counter is the log's length plus one, so it starts at 1 and has no gaps as long as keep
  // adds each entry. Everything runs synchronously, so no two steps can take the same counter.
  function append(step: Omit<SignedEntry, "signatureCounter" | "logTimeSeconds" | "signature">): SignedEntry {
    const entry = { ...step, signatureCounter: log.length + 1, logTimeSeconds: Math.floor(Date.now() / 1000) };
    const signed = { ...entry, signature: signBytes(buildLogMessage(entry, publicKey), "ieee-p1363") };
    keep(signed);
    if (journalFile) {
      // The signature is stored as base64, which openJournal turns back into a buffer.
      appendFileSync(journalFile, `${JSON.stringify({ ...signed, signature: signed.signature.toString("base64") })}\n`);
    }
    return signed;
  }

  // Has to come after log, openTransactions and startCount are set up, since keep changes all
  // three.
  for (const entry of entries) keep(entry);

  return {
    serial: hashPublicKey(publicKey),
    publicKey,
    algorithm: curve.algorithm,
    certificatePem,
    openTransactions,
    log,
    start(clientId, processType, processData, externalTransactionId) {
      const transactionNumber = ++startCount;
      const step = { clientId, processType, processData, transactionNumber, externalTransactionId };
      return append({ operation: "StartTransaction", ...step });
    },
    finish(clientId, transactionNumber, processType, processData) {
      // Covers a number never started, one already finished and one opened by another client;
      // nothing is signed then, and no counter is used up.
      if (openTransactions.get(transactionNumber)?.clientId !== clientId) return null;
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

/**
 * Writes an X.509 certificate by hand. The issuer is just a name: the unit's own key does the
 * signing, and the subject is the hash of the public key in hex.
 */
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
  // X.509 fixes this order of fields. The 2 stands for version 3, and the end date uses the tag
  // with a four-digit year, because two digits reach only to 2049.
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
  // A bit string begins with its number of unused bits, here 0.
  const signature = encodeElement(0x03, Buffer.from([0]), signBytes(toBeSigned));
  const base64 = encodeElement(0x30, toBeSigned, ecdsaWithSha256, signature).toString("base64");
  return ["-----BEGIN CERTIFICATE-----", ...(base64.match(/.{1,64}/g) ?? []), "-----END CERTIFICATE-----"].join("\n");
}
