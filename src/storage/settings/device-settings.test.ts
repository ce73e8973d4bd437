/*
 * Tests the printer, TSE and card payment settings against the real settings store. Cases write
 * raw values with setSetting or go through the save functions, then compare what the getters
 * return with what lies in the database keys. A listener collects the announced tags, which shows
 * that a save announces once.
 */
import { beforeEach, describe, expect, it } from "vitest";
import { getDeployment, setDeployment } from "../../platform/deployment";
import { closeDatabase } from "../database";
import { getAllSettingsSnapshot, getSetting, onSettingsSaved, setSetting } from "../settings-store";
import {
  getEpsonPrinters,
  getPrinterSettings,
  getZplPrinters,
  isPrinterConfigured,
  savePrinterSettings,
  saveZplPrinters,
} from "./printer";
import {
  clearSumUpSettings,
  getSumUpCardVariant,
  getSumUpSettings,
  isSumUpConfigured,
  isSumUpIotConfigured,
  saveSumUpSettings,
  setSumUpCardVariant,
} from "./sumup";
import {
  disableEpsonTse,
  getActiveTseType,
  getTsePrinterHost,
  getTseSettings,
  saveEpsonTseSettings,
  saveTseSettings,
} from "./tse";

let tags: string[] = [];
// Registered once for the whole file. The listener looks up the variable at each call, so it goes
// on working after beforeEach has put a new array there.
onSettingsSaved((tag) => tags.push(tag));

// The cases count on starting without settings from the one before; the TSE test compares the
// complete snapshot.
beforeEach(() => {
  closeDatabase();
  tags = [];
});

/**
 * Goes through setSetting, which announces nothing, so the prepared values leave no tags behind.
 */
function store(settings: Record<string, string>): void {
  for (const [key, value] of Object.entries(settings)) setSetting(key, value);
}

/**
 * The fixtures are untidy on purpose: the upper-case transport, the blanks around "usb" and the
 * address on the Bluetooth entry must be normalised or ignored by the code under test.
 */
const NETWORK = { id: "n", transport: "network", ip: "10.0.0.5" };
const BLE = { id: "b", transport: "BLE", bleTarget: "BT:1", ip: "10.0.0.9" };
const USB = { id: "u", transport: "usb", usbTarget: " usb " };
/**
 * The cast lets raw entries with missing fields through the typed parameter.
 */
const asPrinters = (entries: object[]) => entries as ReturnType<typeof getEpsonPrinters>;

describe("receipt printers", () => {
  // Each row pairs raw settings with the single printer expected from them. An empty or unreadable
  // list falls back to the single keys, and "ble" without a target falls back to the network
  // address. In the last list the usable entry stands third and is named "epson-3", so numbering
  // counts the dropped entries as well.
  it.each([
    [
      { epsonprinters: "[]", printerip: " 10.0.0.1 " },
      { id: "epson-1", transport: "network", ip: "10.0.0.1", name: "" },
    ],
    [
      { epsonprinters: '[{"transport":"showroom"}]', printertransport: "ble", printerip: "10.0.0.1" },
      { transport: "network" },
    ],
    [
      { epsonprinters: "{", printertransport: " BLE ", printerbletarget: "BT:1", printerblename: "TM" },
      { transport: "ble", name: "TM", bleName: "TM" },
    ],
    [
      { printertransport: "usb", printerusbtarget: "1/2" },
      { transport: "usb", usbTarget: "USB:1/2" },
    ],
    [
      { epsonprinters: '[{"ip":""},5,{"ip":"10.0.0.3","printSpeed":" FAST "}]' },
      { id: "epson-3", transport: "network", printSpeed: "fast", printDensity: "normal" },
    ],
    [{}, undefined],
  ])("reads %j", (stored, expected) => {
    store(stored);
    const [printer, ...others] = getEpsonPrinters();
    expect(others).toEqual([]);
    if (expected) expect(printer).toMatchObject(expected);
    else expect(printer).toBeUndefined();
    expect(isPrinterConfigured()).toBe(expected !== undefined);
  });

  it("mirrors the chosen receipt printer, else the first, into the single keys", () => {
    // The id " b " is matched without its blanks. The Bluetooth entry also has an address, yet
    // printerip must be empty because only the address of the transport in use is mirrored.
    savePrinterSettings({ printers: asPrinters([NETWORK, BLE, USB]), receiptPrinterId: " b " });
    expect(getAllSettingsSnapshot()).toMatchObject({
      receiptprinterid: "b",
      printertransport: "ble",
      printerip: "",
      printerbletarget: "BT:1",
    });
    // No printer "b" is in the new list, so the first one takes over, and its bare " usb " becomes
    // "USB:". The Bluetooth target of the previous choice must be gone.
    savePrinterSettings({ printers: asPrinters([USB, NETWORK]), receiptPrinterId: "b" });
    expect(getPrinterSettings()).toMatchObject({
      receiptPrinterId: "u",
      printertransport: "usb",
      printerusbtarget: "USB:",
      printerbletarget: "",
    });
    // An empty list clears the mirrored keys too; otherwise the fallback to the single keys would
    // bring the old printer back.
    savePrinterSettings({ printers: [] });
    expect(getAllSettingsSnapshot()).toMatchObject({
      epsonprinters: "",
      receiptprinterid: "",
      printertransport: "network",
      printerusbtarget: "",
    });
    expect(tags).toEqual(["printer", "printer", "printer"]);
  });

  it("are reached at the address that was meant, and keep it as it was typed", () => {
    // Leading zeros are dropped as decimal, giving 1.10. Some address parsers take them as octal,
    // where 010 is 8 and another host would be reached.
    savePrinterSettings({ printers: asPrinters([{ ...NETWORK, ip: "192.168.001.010" }]) });
    expect(getPrinterSettings()).toMatchObject({ printerip: "192.168.1.10", printers: [{ ip: "192.168.001.010" }] });
    expect(getTsePrinterHost()).toBe("192.168.1.10");
  });

  it("replaces the list when an address is saved alone, not for a transport, name or template", () => {
    savePrinterSettings({ printers: asPrinters([BLE]) });
    // The single transport key changes to "usb" while the list, and with it printer "b", stays.
    savePrinterSettings({ printertransport: " USB ", printerblename: "x", receiptTemplate: "<b>" });
    expect([getEpsonPrinters()[0]?.id, getSetting("printertransport"), getSetting("receipttemplate")]).toEqual([
      "b",
      "usb",
      "<b>",
    ]);
    savePrinterSettings({ printertransport: "ble" });
    // An address alone empties the list, so the printer is now built from the single keys. It
    // comes out as "ble" because the first save had mirrored the target BT:1.
    savePrinterSettings({ printerip: "10.0.0.7" });
    expect(getSetting("epsonprinters")).toBe("");
    expect(getEpsonPrinters()).toMatchObject([{ id: "epson-1", transport: "ble" }]);
  });
});

it("normalises label printers and stores an empty list as empty text", () => {
  // The null entry is dropped. The port text "9101" becomes a number, 70000 lies above the highest
  // port 65535 and gives 9100, and vendor id 0 gives 2655. The text "false" leaves a printer
  // enabled; the boolean switches it off.
  const saved = saveZplPrinters([
    { port: "9101", usbVendorId: 0, enabled: "false", bleAddress: " aa:bb ", transport: "TCP" },
    null,
    { id: "z", port: 70000, enabled: false },
  ]);
  expect(saved).toMatchObject([
    { id: "zpl-1", transport: "tcp", port: 9101, usbVendorId: 2655, enabled: true, bleAddress: "AA:BB" },
    { id: "z", transport: "ble", port: 9100, enabled: false },
  ]);
  expect(getZplPrinters()).toEqual(saved);
  // Something that is no list is saved as an empty one.
  expect([saveZplPrinters("none"), getSetting("zplprinters"), getZplPrinters()]).toEqual([[], "", []]);
});

describe("TSE", () => {
  const CLOUD = { serverHost: "tse", serverPort: "443", cashRegisterId: "K1", authToken: "t" };
  const EPSON = { cashRegisterId: "K1", epsonTimeAdminPin: "1", epsonEnabled: true };

  // The columns are the mode, the cloud data, the printer data and the expected type. A blank or
  // unknown mode takes the cloud if its data is complete, then the printer. A named mode does not
  // fall through to the other: "cloud" with a blank token is "none" although the printer would be
  // ready.
  it.each([
    ["", CLOUD, EPSON, "cloud"],
    [" EPSON ", CLOUD, EPSON, "epson"],
    ["cloud", CLOUD, EPSON, "cloud"],
    ["cloud", { ...CLOUD, authToken: " " }, EPSON, "none"],
    ["", { ...CLOUD, authToken: "" }, EPSON, "epson"],
    ["", {}, { ...EPSON, epsonTimeAdminPin: "" }, "none"],
    ["epson", CLOUD, { ...EPSON, epsonEnabled: false }, "none"],
    ["usb", CLOUD, {}, "cloud"],
  ])("with mode %j, %j and %j is %s", (tseMode, cloud, epson, expected) => {
    // With a network printer in place, a missing printer cannot be the reason for a "none".
    savePrinterSettings({ printers: asPrinters([NETWORK]) });
    saveTseSettings({ tseMode, ...cloud, ...epson });
    expect(getActiveTseType()).toBe(expected);
  });

  // The columns are the case name, the printers, the chosen id and the expected host. Bluetooth
  // entries are passed over even when chosen, so a list of nothing else gives an empty host. The
  // unknown id "gone" leads to the receipt printer, here the first in the list.
  it.each([
    ["the chosen printer", [BLE, USB, NETWORK], "n", "10.0.0.5"],
    ["the first capable printer past one without TSE", [BLE, NETWORK], "b", "10.0.0.5"],
    ["the receipt printer", [USB, NETWORK], "gone", "USB:"],
    ["nobody", [BLE], "b", ""],
  ])("is reached at %s", (_name, printers, epsonPrinterId, host) => {
    savePrinterSettings({ printers: asPrinters(printers) });
    saveTseSettings({ epsonPrinterId });
    expect(getTsePrinterHost()).toBe(host);
  });

  it("never stores an activated one with blank port or key, and keeps its data when switched off", () => {
    saveEpsonTseSettings();
    // toEqual compares the whole snapshot, so a further key written by the activation would fail
    // here. The version key comes from setting up the database.
    expect(getAllSettingsSnapshot()).toEqual({
      dbversion: "2",
      epsontseenabled: "1",
      epsontseport: "8009",
      epsontsesecretkey: getDeployment().epsonTseSecretKey,
    });
    saveEpsonTseSettings({ epsonPuk: " 123456 ", epsonPort: " 9000 " });
    disableEpsonTse();
    expect(getTseSettings()).toMatchObject({ epsonPuk: "123456", epsonPort: "9000", epsonEnabled: false });
    // The general save stores the blank port as empty text, and the default 8009 is filled in on
    // reading.
    saveTseSettings({ epsonPort: " " });
    expect([getSetting("epsontseport"), getTseSettings().epsonPort]).toEqual(["", "8009"]);
    expect(tags).toEqual(["tse", "tse", "tse", "tse"]);
  });
});

describe("card payments", () => {
  // The combined and the "Air" spelling both count as "lite". An unknown variant reads as null,
  // and the reader then counts as not configured.
  it.each([
    [" Solo ", "solo"],
    ["LITE", "lite"],
    ["Lite/Air", "lite"],
    ["Air", "lite"],
    ["pro", null],
    ["", null],
  ])("reads the variant %j as %j", (given, variant) => {
    setSetting("sumupcardvariant", given);
    expect([getSumUpCardVariant(), isSumUpConfigured()]).toEqual([variant, variant !== null]);
    setSumUpCardVariant(given);
    // The setter stores the normalised name, so an unknown variant clears the key instead of being
    // kept as typed.
    expect(getSetting("sumupcardvariant")).toBe(variant ?? "");
  });

  it("keeps the credentials when disconnected and never stores the affiliate key", () => {
    setDeployment({ sumUpAffiliateKey: " sup_afk_x " });
    const iot = { iotEndpoint: "e", iotCert: "c", iotKey: "k", iotCa: "a" };
    saveSumUpSettings({ merchantCode: "M", apiKey: "A", webhook: "https://w", ...iot });
    // A partial save: the fields left out here, such as the webhook, must still be there in the
    // comparison below.
    saveSumUpSettings({ merchantCode: "M2" });
    setSumUpCardVariant("solo");
    clearSumUpSettings();
    // Disconnecting empties the API key and the variant but keeps the merchant code, webhook and
    // IoT values. The affiliate key comes trimmed from the deployment.
    expect(getSumUpSettings()).toEqual({
      merchantCode: "M2",
      apiKey: "",
      affiliateKey: "sup_afk_x",
      webhook: "https://w",
      ...iot,
      cardVariant: null,
    });
    expect([getSetting("sumupaffiliatekey"), isSumUpIotConfigured()]).toEqual(["", true]);
    // One blank value among the four IoT fields is enough to count as not configured.
    saveSumUpSettings({ iotCa: " " });
    expect(isSumUpIotConfigured()).toBe(false);
    // beforeEach does not reset the deployment, so the test has to do it itself.
    setDeployment({});
  });
});
