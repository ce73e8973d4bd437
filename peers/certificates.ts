import "reflect-metadata";
import { randomUUID } from "node:crypto";
import { isIP } from "node:net";
import * as x509 from "@peculiar/x509";

export interface ServerIdentity {
  /** What the till must be told to trust. */
  caCertificate: string;
  certificate: string;
  key: string;
}

const ALGORITHM = { name: "ECDSA", namedCurve: "P-256", hash: "SHA-256" };
const DAY_MS = 86_400_000;

async function createKeys(): Promise<CryptoKeyPair> {
  return (await crypto.subtle.generateKey(ALGORITHM, true, ["sign", "verify"])) as CryptoKeyPair;
}

/** A certificate authority of its own and a certificate that it signed for this device. */
export async function createServerIdentity(hostNames = ["localhost"]): Promise<ServerIdentity> {
  const validity = { notBefore: new Date(Date.now() - DAY_MS), notAfter: new Date(Date.now() + 30 * DAY_MS) };
  const caKeys = await createKeys();
  const ca = await x509.X509CertificateGenerator.createSelfSigned({
    ...validity,
    // A till that trusts several of them finds the right one by its name.
    name: `CN=Kolvani test authority ${randomUUID()}`,
    keys: caKeys,
    signingAlgorithm: ALGORITHM,
    extensions: [new x509.BasicConstraintsExtension(true, undefined, true)],
  });
  const serverKeys = await createKeys();
  const certificate = await x509.X509CertificateGenerator.create({
    ...validity,
    subject: `CN=${hostNames[0]}`,
    issuer: ca.subject,
    signingKey: caKeys.privateKey,
    publicKey: serverKeys.publicKey,
    signingAlgorithm: ALGORITHM,
    extensions: [
      new x509.SubjectAlternativeNameExtension([
        ...hostNames.map((value) => ({ type: isIP(value) ? ("ip" as const) : ("dns" as const), value })),
        { type: "ip", value: "127.0.0.1" },
      ]),
    ],
  });
  const key = await crypto.subtle.exportKey("pkcs8", serverKeys.privateKey);
  return {
    caCertificate: ca.toString("pem"),
    certificate: certificate.toString("pem"),
    key: x509.PemConverter.encode(key, "PRIVATE KEY"),
  };
}
