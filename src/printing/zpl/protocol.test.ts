/*
 * Feeds the parsers sample answers of label printers and checks the lines of the test label. The
 * status samples run both with and without framing characters, as the parser must read either form
 * alike.
 */
import { expect, test } from "vitest";
import { buildZplTestLabel, parseSgdQuotedValue, parseZplHostIdentification, parseZplHostStatus } from "./protocol";

/**
 * Twelve fields, the fewest that count as a first status line. The fourth is the label length,
 * 1245 dots.
 */
const FIRST = "030,0,0,1245,000,0,0,0,000,0,0,0";
const HEALTHY = { online: true, paperOut: false, paused: false, headOpen: false, ribbonOut: false };

// In the second case "x" is no number and gives a null length, while the empty field after it
// counts as 0 formats. Under-temperature is reported but leaves the printer online.
test.each([
  ["all well", [FIRST, "001,0,0,0,1,2,6,0,00000000,1,000", "1234,0"], { ...HEALTHY, labelLengthDots: 1245 }],
  [
    "paused, no ribbon",
    ["030,0,1,x,,0,0,0,000,0,0,0", "001,0,0,1,1,2,6,0,00000000,1,000"],
    { online: false, paused: true, ribbonOut: true, labelLengthDots: null, formatsInBuffer: 0 },
  ],
  ["head open", [FIRST, "001,0,1,0,1,2,6,0,00000000,1,000"], { online: false, headOpen: true, ribbonOut: false }],
  [
    "only the first line; cold is no fault",
    ["030,0,0,1245,002,0,0,0,000,0,1,0"],
    { ...HEALTHY, underTemp: true, formatsInBuffer: 2 },
  ],
  ["buffer full", ["030,0,0,1245,000,1,0,0,000,0,0,0"], { online: false, bufferFull: true }],
  ["no status", ["1234,0", "ZD421-203dpi,V93.21.15Z,8,8176KB"], null],
])("Host status: %s, framed or not", (_name, lines, expected) => {
  const framed = lines.map((line) => `\x02${line}\x03\r\n`).join("");
  for (const text of [framed, lines.join("\r\n")]) {
    if (expected) expect(parseZplHostStatus(text)).toMatchObject(expected);
    else expect(parseZplHostStatus(text)).toBeNull();
  }
});

test("Identity, serial number and test label", () => {
  expect(parseZplHostIdentification("\x02ZD421-203dpi,V93.21.15Z,8,8176KB\x03")).toEqual({
    productName: "ZD421-203dpi",
    firmware: "V93.21.15Z",
    dpmm: 8,
    memory: "8176KB",
  });
  // Seven fields are too many for an identity, which has four to six.
  expect(parseZplHostIdentification("ZD,1,2,3,4,5,6")).toBeNull();
  // Only the first answer holds a value; a question mark and the repeated variable name count as
  // unknown.
  const answers = ['\x02a\x03"D2J"', '"?"', '! U1 getvar "device.unique_id"', ""];
  expect(answers.map(parseSgdQuotedValue)).toEqual(["D2J", "", "", ""]);
  const label = buildZplTestLabel({}, new Date("2026-12-25T10:20:30Z")).split("\r\n");
  // Without a target its line is left out, which makes eight lines instead of nine.
  expect(label).toHaveLength(8);
  expect(label.slice(5, 7)).toEqual([
    "^FO35,78^A0N,24,24^FDZPL Printer (BLE)^FS",
    "^FO35,146^A0N,18,18^FD2026-12-25 10:20:30^FS",
  ]);
});
