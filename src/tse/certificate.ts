/*
 * Turns a certificate text, be it a PEM chain, bare base64 or a placeholder word, into one flat
 * description for display. The text is trimmed, compared with the placeholders, then decoded and
 * parsed as X.509. Where the parser finds no structure or no common name, plain searches through
 * the bytes fill the gaps. Text that can't be used gives a description with a title and empty
 * fields, not an error.
 */
import { t } from "../i18n";
import {
  ASN1_GENERALIZED_TIME,
  ASN1_UTC_TIME,
  type CertificateFields,
  decodeAsn1String,
  formatAsn1Time,
  parseX509TbsFields,
  readAsn1Element,
} from "./asn1";
import { decodeStrictBase64, normalizeBase64 } from "./strict-base64";

export interface LeafCertificateDescription {
  kind: "empty" | "placeholder" | "x509";
  title: string;
  subject: string | null;
  organization: string | null;
  serialNumber: string | null;
  issuer: string | null;
  issuerOrganization: string | null;
  issuerCn: string | null;
  chainLength: number;
  validFrom: string | null;
  validTo: string | null;
  algorithm: string | null;
  /**
   * Holds the whole chain, whereas `byteLength` counts the DER bytes of the first certificate
   * alone.
   */
  pem: string;
  byteLength: number;
}

/**
 * The lazy match ends at the nearest END line; a greedy one would take a whole chain for one
 * block.
 */
const PEM_CERTIFICATE = /-----BEGIN CERTIFICATE-----[\s\S]*?-----END CERTIFICATE-----/g;
/** What a TSE without a readable certificate sends in its place. */
const PLACEHOLDERS: Record<string, string> = { SIMULATOR: "tse.simulator", HARDWARE: "tse.hardwareTse" };
/**
 * The tags of UTF8String, PrintableString and IA5String.
 */
const COMMON_NAME_STRING_TAGS = [0x0c, 0x13, 0x16];

/**
 * Keeps PEM blocks and drops whatever stands between them. Bare base64 is wrapped into lines of 64
 * characters, and text that gives no base64 results in an empty string.
 */
export function formatLeafCertificatePem(text: string): string {
  const blocks = text.match(PEM_CERTIFICATE);
  if (blocks) return blocks.map((block) => block.trim()).join("\n");
  const lines = normalizeBase64(text)?.match(/.{1,64}/g);
  return lines ? ["-----BEGIN CERTIFICATE-----", ...lines, "-----END CERTIFICATE-----"].join("\n") : "";
}

export function summarizeCertificate(text: string): string {
  return describeLeafCertificate(text).title;
}

export function describeLeafCertificate(
  text: string,
  options: { algorithm?: string } = {},
): LeafCertificateDescription {
  const certificate = (text ?? "").trim();
  const algorithm = options.algorithm?.trim() || null;
  if (!certificate) return describeWithoutCertificate("empty", "—", algorithm);
  // The lookup is exact, so a word in lower case goes on to the base64 decoder.
  const placeholder = PLACEHOLDERS[certificate];
  if (placeholder) return describeWithoutCertificate("placeholder", t(placeholder), algorithm);

  const blocks = certificate.match(PEM_CERTIFICATE);
  // The first block counts as the leaf; later ones only add to `chainLength` and `pem`.
  const der = decodeStrictBase64(blocks?.[0] ?? certificate);
  if (der.length === 0) return describeWithoutCertificate("empty", t("tse.invalidCertificate"), algorithm);

  // Null fields don't end the description: it stays "x509", with what the searches find and null
  // for the rest.
  const fields = parseX509TbsFields(der);
  // An empty common name also starts the search, which may then return the issuer's name.
  const subject = fields?.subject.cn || findCommonName(der);
  const organization = fields?.subject.o ?? null;
  const issuerOrganization = fields?.issuer.o ?? null;
  const issuerCn = fields?.issuer.cn ?? null;
  return {
    kind: "x509",
    title: subject || organization || t("tse.leafCertificate"),
    subject,
    organization,
    serialNumber: fields?.subject.serialNumber ?? null,
    issuer: [issuerOrganization, issuerCn].filter(Boolean).join(" · ") || null,
    issuerOrganization,
    issuerCn,
    chainLength: blocks?.length ?? 1,
    ...(fields ? pickValidity(fields) : findValidity(der)),
    algorithm,
    pem: formatLeafCertificatePem(certificate),
    byteLength: der.length,
  };
}

function describeWithoutCertificate(
  kind: "empty" | "placeholder",
  title: string,
  algorithm: string | null,
): LeafCertificateDescription {
  return {
    kind,
    title,
    subject: null,
    organization: null,
    serialNumber: null,
    issuer: null,
    issuerOrganization: null,
    issuerCn: null,
    chainLength: 0,
    validFrom: null,
    validTo: null,
    algorithm,
    pem: "",
    byteLength: 0,
  };
}

/**
 * Picks the two dates because the result is spread into the description, where the parsed `issuer`
 * and `subject` objects would replace the texts set before.
 */
function pickValidity({ validFrom, validTo }: CertificateFields) {
  return { validFrom, validTo };
}

/** Second chance for certificates whose subject has no common name: the first one anywhere in the data. */
function findCommonName(der: Uint8Array): string | null {
  // Stops early enough that the three type bytes, the value's tag and its first length byte all
  // lie within the data.
  for (let offset = 0; offset < der.length - 4; offset++) {
    if (der[offset] !== 0x55 || der[offset + 1] !== 0x04 || der[offset + 2] !== 0x03) continue;
    const value = readAsn1Element(der, offset + 3);
    if (value && COMMON_NAME_STRING_TAGS.includes(value.tag)) return decodeAsn1String(der, value.start, value.length);
  }
  return null;
}

/**
 * Takes the first two readable times in byte order, which works because a certificate puts the
 * start of its validity before the end. With fewer than two, the missing ones are null.
 */
function findValidity(der: Uint8Array): Pick<CertificateFields, "validFrom" | "validTo"> {
  const times: string[] = [];
  for (let offset = 0; offset < der.length && times.length < 2; offset++) {
    if (der[offset] !== ASN1_UTC_TIME && der[offset] !== ASN1_GENERALIZED_TIME) continue;
    const value = readAsn1Element(der, offset);
    // A tag byte found by chance mostly fails here, as no element that fits the data follows or
    // its text is blank.
    const time = value && formatAsn1Time(decodeAsn1String(der, value.start, value.length), value.tag);
    if (time) times.push(time);
  }
  return { validFrom: times[0] ?? null, validTo: times[1] ?? null };
}
