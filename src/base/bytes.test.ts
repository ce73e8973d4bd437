import { describe, expect, it } from "vitest";
import {
  base64ToBytes,
  base64ToHex,
  base64ToUtf8,
  bytesToBase64,
  computeEpsonAuthHash,
  sha256Bytes,
  utf8ToBase64,
  utf8ToBytes,
} from "./bytes";

describe("byte encodings", () => {
  it.each([
    ["", []],
    [null, []],
    ["QUJD\r\n REVG", [65, 66, 67, 68, 69, 70]],
    ["-_-_", [0xfb, 0xff, 0xbf]],
    ["QUI", [65, 66]],
    ["QUJDR", [65, 66, 67]],
    ["QUJD*UJD", [65, 66, 67]],
    ["QQ==QUJD", [65, 65, 66, 67]],
    ["QU*DQUJD", [65, 65, 66, 67]],
    ["ä€", []],
  ])("decodes %j as far as it is base64", (text, bytes) => {
    expect([...base64ToBytes(text)]).toEqual(bytes);
  });

  it("brings text, megabytes and hexadecimal through", () => {
    expect([...utf8ToBytes("€😀")]).toEqual([0xe2, 0x82, 0xac, 0xf0, 0x9f, 0x98, 0x80]);
    expect(base64ToUtf8(utf8ToBase64("Käse 3 € 😀"))).toBe("Käse 3 € 😀");
    expect(base64ToHex(bytesToBase64(Uint8Array.of(0, 0xab)))).toBe("00AB");
    const archive = new Uint8Array(3_000_001).fill(7);
    expect(Buffer.compare(base64ToBytes(bytesToBase64(archive)), archive)).toBe(0);
  });

  it("hashes as the standard says", () => {
    expect(base64ToHex(bytesToBase64(sha256Bytes("abc")))).toBe(
      "BA7816BF8F01CFEA414140DE5DAE2223B00361A396177A9CB410FF61F20015AD",
    );
    expect(base64ToHex(computeEpsonAuthHash("a", "bc"))).toMatch(/^BA7816BF/);
    expect(computeEpsonAuthHash()).toBe("47DEQpj8HBSa+/TImW+5JCeuQeRkm5NMpJWZG3hSuFU=");
  });
});
