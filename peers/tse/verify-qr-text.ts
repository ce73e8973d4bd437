/*
 * Rebuilds the signed log message from the fields of a QR text and checks the signature with the
 * key in that same text. A true result therefore shows that the fields fit the key, not whose key
 * it is.
 */
import { createPublicKey, verify } from "node:crypto";
import { encodeElement, encodeOid } from "./der";
import { buildLogMessage, CURVES } from "./log-message";

const EC_PUBLIC_KEY = "1.2.840.10045.2.1";

/** Checks a receipt as an auditor's app does: with nothing but the text of its QR code. */
export function verifyQrText(text: string): boolean {
  const fields = text.split(";");
  const [version, clientId, processType, processData, transactionNumber, signatureCounter] = fields as string[];
  const [, logTime, algorithm, timeFormat, signature, key] = fields.slice(6) as string[];
  // A semicolon inside a field changes the count, so such a text is turned down.
  if (fields.length !== 12 || version !== "V0" || timeFormat !== "unixTime") return false;
  const publicKey = Buffer.from(key ?? "", "base64");
  const curve = CURVES[publicKey.length];
  if (!curve || algorithm !== curve.algorithm) return false;
  const message = buildLogMessage(
    {
      operation: "FinishTransaction",
      clientId: clientId ?? "",
      processType: processType ?? "",
      processData: processData ?? "",
      transactionNumber: Number(transactionNumber),
      signatureCounter: Number(signatureCounter),
      logTimeSeconds: Date.parse(logTime ?? "") / 1000,
    },
    publicKey,
  );
  // Node doesn't import a bare point as DER, so it is wrapped together with its curve's OID.
  const spki = encodeElement(
    0x30,
    encodeElement(0x30, encodeOid(EC_PUBLIC_KEY), encodeOid(curve.oid)),
    encodeElement(0x03, Buffer.from([0]), publicKey),
  );
  const verifying = createPublicKey({ key: spki, format: "der", type: "spki" });
  const bytes = Buffer.from(signature ?? "", "base64");
  // The text doesn't say how the signature is encoded, so either form may match.
  return (["ieee-p1363", "der"] as const).some((dsaEncoding) =>
    verify(curve.hash, message, { key: verifying, dsaEncoding }, bytes),
  );
}
