/*
 * Reads DER elements from a byte array and takes the names and validity dates of an X.509
 * certificate from them. One function decodes a single tag and length, a generator walks over
 * siblings with it, and the certificate parser descends from the outer sequence into names and
 * times. Elements are offsets into the same array, so they mean nothing without it. A malformed
 * element gives null, which silently ends the walk over its siblings.
 */
import { bytesToUtf8 } from "../base/bytes";

const ASN1_OBJECT_IDENTIFIER = 0x06;
const ASN1_SEQUENCE = 0x30;
export const ASN1_UTC_TIME = 0x17;
export const ASN1_GENERALIZED_TIME = 0x18;
const EXPLICIT_VERSION = 0xa0;
const MAX_LENGTH_BYTES = 4;

export interface Asn1Element {
  tag: number;
  /**
   * `start` and `end` enclose the content only; `end` is exclusive and is also where the next
   * sibling begins.
   */
  start: number;
  end: number;
  length: number;
}

export interface CertificateNameFields {
  cn: string | null;
  o: string | null;
  serialNumber: string | null;
}

export interface CertificateFields {
  issuer: CertificateNameFields;
  subject: CertificateNameFields;
  validFrom: string | null;
  validTo: string | null;
}

/**
 * `limit` is the end of the parent, which a child may not pass. For example, 30 82 01 0a at offset
 * 0 gives length 1 * 256 + 10 = 266 and start 4; the result is null if fewer than 270 bytes are
 * allowed.
 */
export function readAsn1Element(bytes: Uint8Array, offset: number, limit = bytes.length): Asn1Element | null {
  const tag = offset < limit ? bytes[offset] : undefined;
  const firstLengthByte = bytes[offset + 1];
  if (tag === undefined || firstLengthByte === undefined) return null;
  let start = offset + 2;
  let length = firstLengthByte;
  if (firstLengthByte >= 0x80) {
    const lengthBytes = firstLengthByte & 0x7f;
    // 0x80 alone would announce an indefinite length, which DER forbids.
    if (lengthBytes === 0 || lengthBytes > MAX_LENGTH_BYTES || start + lengthBytes > bytes.length) return null;
    length = 0;
    // Multiplies instead of shifting, since four length bytes can exceed a signed 32-bit number.
    for (const byte of bytes.subarray(start, start + lengthBytes)) length = length * 256 + byte;
    start += lengthBytes;
  }
  const end = start + length;
  return end > limit ? null : { tag, start, end, length };
}

function* readAsn1Children(bytes: Uint8Array, start: number, end: number): Generator<Asn1Element> {
  for (let offset = start; ; ) {
    const element = readAsn1Element(bytes, offset, end);
    if (!element) return;
    yield element;
    // An element takes two bytes at least, so the walk moves on each time and comes to an end.
    offset = element.end;
  }
}

export function decodeAsn1String(bytes: Uint8Array, start: number, length: number): string {
  return bytesToUtf8(bytes.subarray(start, start + length));
}

/**
 * Keeps the date and drops the time of day. Text too short for its tag comes back trimmed but
 * otherwise as it is, and blank text gives null.
 */
export function formatAsn1Time(text: string, tag: number): string | null {
  const time = text.trim();
  if (!time) return null;
  if (tag === ASN1_GENERALIZED_TIME && time.length >= 14) {
    return `${time.slice(0, 4)}-${time.slice(4, 6)}-${time.slice(6, 8)}`;
  }
  if (tag === ASN1_UTC_TIME && time.length >= 10) {
    // X.509 splits two-digit years at 50: 49 is 2049, 50 is 1950.
    const century = Number(time.slice(0, 2)) >= 50 ? "19" : "20";
    return `${century}${time.slice(0, 2)}-${time.slice(2, 4)}-${time.slice(4, 6)}`;
  }
  return time;
}

/** Last byte of the attribute types 2.5.4.x that are read from a name. */
const NAME_ATTRIBUTES: Record<number, keyof CertificateNameFields> = {
  3: "cn",
  5: "serialNumber",
  10: "o",
  46: "serialNumber",
};

/**
 * A name is a sequence of sets, each holding attributes that are pairs of type and value.
 */
export function parseNameSequence(bytes: Uint8Array, start: number, end: number): CertificateNameFields {
  const name: CertificateNameFields = { cn: null, o: null, serialNumber: null };
  for (const set of readAsn1Children(bytes, start, end)) {
    for (const attribute of readAsn1Children(bytes, set.start, set.end)) {
      const [type, value] = readAsn1Children(bytes, attribute.start, attribute.end);
      if (type?.tag !== ASN1_OBJECT_IDENTIFIER || type.length !== 3 || !value) continue;
      // 55 04 is the encoded 2.5.4, as the first two numbers share one byte: 2 * 40 + 5 = 0x55.
      if (bytes[type.start] !== 0x55 || bytes[type.start + 1] !== 0x04) continue;
      const field = NAME_ATTRIBUTES[bytes[type.start + 2] ?? 0];
      // The first filled value wins, also between the two types that both stand for
      // `serialNumber`.
      if (field) name[field] ||= decodeAsn1String(bytes, value.start, value.length);
    }
  }
  return name;
}

export function parseX509TbsFields(der: Uint8Array): CertificateFields | null {
  const certificate = readAsn1Element(der, 0);
  if (certificate?.tag !== ASN1_SEQUENCE) return null;
  const tbs = readAsn1Element(der, certificate.start, certificate.end);
  if (tbs?.tag !== ASN1_SEQUENCE) return null;
  const elements = [...readAsn1Children(der, tbs.start, tbs.end)];
  // The version is optional; dropping it puts the issuer third in either case, behind serial
  // number and signature algorithm.
  if (elements[0]?.tag === EXPLICIT_VERSION) elements.shift();
  const [, , issuer, validity, subject] = elements;
  if (issuer?.tag !== ASN1_SEQUENCE || validity?.tag !== ASN1_SEQUENCE) return null;
  const [from, to] = readAsn1Children(der, validity.start, validity.end);
  if (!from || !to) return null;
  const readTime = (time: Asn1Element) => formatAsn1Time(decodeAsn1String(der, time.start, time.length), time.tag);
  return {
    issuer: parseNameSequence(der, issuer.start, issuer.end),
    subject:
      subject?.tag === ASN1_SEQUENCE
        ? parseNameSequence(der, subject.start, subject.end)
        : { cn: null, o: null, serialNumber: null },
    validFrom: readTime(from),
    validTo: readTime(to),
  };
}
