/*
 * Tests the certificate description with generated signing units, with hand-built DER that reaches
 * the fallbacks, and with texts that are no certificate. The DER reader is also tested directly
 * for lengths that it must refuse.
 */
import { expect, test } from "vitest";
import { encodeElement, encodeInteger, encodeOid, encodeText } from "../../peers/tse/der";
import { createSigningUnit } from "../../peers/tse/signing-unit";
import { t } from "../i18n";
import { formatAsn1Time, readAsn1Element } from "./asn1";
import { describeLeafCertificate, summarizeCertificate } from "./certificate";

const { certificatePem, serial } = createSigningUnit();

test("the leaf certificate is read from a chain, and from bare base64", () => {
  const other = createSigningUnit().certificatePem;
  // The text between the blocks must vanish from `pem`, and the algorithm must come out trimmed.
  const chain = describeLeafCertificate(`${certificatePem}\nnoise\n${other}`, { algorithm: " ecdsa " });
  expect(chain).toMatchObject({
    kind: "x509",
    title: serial.toString("hex"),
    organization: "Simulated TSE",
    issuer: "Simulated Trust Centre · Simulated TSE CA",
    chainLength: 2,
    validFrom: "2024-01-01",
    validTo: "2099-12-31",
    algorithm: "ecdsa",
    pem: `${certificatePem}\n${other}`,
  });
  // Leaves base64 in the URL alphabet without the BEGIN and END lines; the description must
  // restore the very same PEM.
  const bare = certificatePem
    .replace(/-----.*-----/g, "")
    .replaceAll("+", "-")
    .replaceAll("/", "_");
  expect(describeLeafCertificate(bare)).toMatchObject({ chainLength: 1, subject: chain.subject, pem: certificatePem });
});

/** A certificate with nothing but the names and times under test. */
function certificateOf(issuer: Buffer, subject: Buffer): string {
  // The two years lie on either side of the century split: 49 becomes 2049 and 50 becomes 1950.
  const times = encodeElement(0x30, encodeText("491231235959Z", 0x17), encodeText("500101000000Z", 0x17));
  const fields = [
    encodeInteger(1),
    encodeElement(0x30),
    encodeElement(0x30, issuer),
    times,
    encodeElement(0x30, subject),
  ];
  // Has no version element, so this also covers certificates whose fields start with the serial
  // number.
  return encodeElement(0x30, encodeElement(0x30, ...fields)).toString("base64");
}
const attribute = (oid: string, text: string) =>
  encodeElement(0x31, encodeElement(0x30, encodeOid(oid), encodeText(text)));

test("a subject without a common name borrows the first one in the certificate", () => {
  // Only the issuer has a common name here, so the search through all the data finds "CA" and
  // makes it the subject's title.
  const description = describeLeafCertificate(
    certificateOf(
      attribute("2.5.4.3", "CA"),
      Buffer.concat([attribute("2.5.4.10", "Maker"), attribute("2.5.4.46", "BSI-1")]),
    ),
  );
  expect(description).toMatchObject({
    title: "CA",
    organization: "Maker",
    serialNumber: "BSI-1",
    issuer: "CA",
    validFrom: "2049-12-31",
    validTo: "1950-01-01",
  });
  // With no common name anywhere, the title falls back to the subject's organization, not the
  // issuer's.
  expect(summarizeCertificate(certificateOf(attribute("2.5.4.10", "O"), attribute("2.5.4.10", "Maker")))).toBe("Maker");
});

// Placeholders may have spaces around them but must be in capitals: "simulator" is tried as base64
// instead and yields no bytes.
test.each([
  ["", "empty", "—"],
  [" SIMULATOR ", "placeholder", t("tse.simulator")],
  ["HARDWARE", "placeholder", t("tse.hardwareTse")],
  ["no certificate!", "empty", t("tse.invalidCertificate")],
  ["simulator", "empty", t("tse.invalidCertificate")],
])("%j is no certificate", (text, kind, title) => {
  expect(describeLeafCertificate(text)).toMatchObject({ kind, title, chainLength: 0, pem: "" });
});

test("lengths that DER doesn't allow or that pass the end give no element", () => {
  const read = (...bytes: number[]) => readAsn1Element(Uint8Array.from(bytes), 0);
  expect(read(0x04, 0x81, 0x01, 0xff)).toEqual({ tag: 4, start: 3, end: 4, length: 1 });
  // In turn: an indefinite length, five length bytes, content one byte short, and a length of
  // 4294967295 that must not turn negative.
  for (const bytes of [
    [0x04, 0x80],
    [0x04, 0x85, 0, 0, 0, 0, 0],
    [0x04, 0x02, 0],
    [0x04, 0x84, 0xff, 0xff, 0xff, 0xff],
  ]) {
    expect(read(...bytes)).toBeNull();
  }
  // Six characters are too few for a full date, so the text stays as it is.
  expect(formatAsn1Time("203001", 0x18)).toBe("203001");
});
