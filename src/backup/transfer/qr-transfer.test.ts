import jsQR from "jsqr";
import { beforeEach, describe, expect, it, vi } from "vitest";
import { beginAttempt } from "../../payments/attempt";
import { decodePngDataUrlToCanvas } from "../../printing/render/png-canvas";
import { openReceiptWith, resetTill } from "../../sales/testing";
import { getDatabase } from "../../storage/database";
import { getBoundSyncShop, isPendingShopWipe } from "../../storage/settings/sync";
import { getSetting, onSettingsSaved, setSetting, writeSettings } from "../../storage/settings-store";
import { buildSettingsQrBitmap, wrapCaptionText } from "./qr-bitmap";
import { SETTINGS_QR_KEYS } from "./qr-groups";
import { applySettingsQrPayload } from "./qr-import";
import { buildSettingsQrPayload, encodeSettingsQrString, parseSettingsQrPayload } from "./qr-payload";

beforeEach(() => {
  vi.spyOn(console, "log").mockReturnValue();
  getDatabase().execute("DELETE FROM settings");
  // A cache would still know them.
  writeSettings(SETTINGS_QR_KEYS.map((key) => [key, ""]));
  for (const key of ["syncboundhost", "syncboundmandantid", "syncpendingshopwipe"]) setSetting(key, "");
});

describe("payload", () => {
  it("holds known settings, without blank ones and without the TSE's login", () => {
    writeSettings([
      ["company", " Laden "],
      ["zip", "  "],
      ["synccert", "\r\n-----BEGIN CERTIFICATE-----\r\n\r\nAB\r\n"],
      ["tseauthtoken", "geheim"],
      ["smtphost", "mail"],
    ]);
    expect(encodeSettingsQrString({ groups: ["SYNC", "baseinfo", "tse", "sync", "x"] })).toBe(
      '{"orvanesettings":1,"company":" Laden ","synccert":"-----BEGIN CERTIFICATE-----\\nAB"}',
    );
    expect(buildSettingsQrPayload({ groups: [] })).toEqual({ orvanesettings: 1 });
  });

  it.each<[input: unknown, expected: object | string]>([
    [" ", "empty"],
    ["{", "invalidJson"],
    ["[1]", "invalidPayload"],
    ["null", "invalidPayload"],
    ['{"company":"A"}', "notSettingsQr"],
    ['{"orvanesettings":"1","company":"A"}', "notSettingsQr"],
    ['{"orvanesettings":1,"tseauthtoken":"x","company":null,"__proto__":"x","zip":{}}', "noSettings"],
    ['{"orvanesettings":true,"syncport":8443,"company":""}', { syncport: "8443", company: "" }],
    ['{"bucket":" b ","secretAccessKey":"s"}', { s3backupbucket: "b", s3backupsecretkey: "s" }],
    ['{"bucket":"b"}', "notSettingsQr"],
  ])("%s reads as %o", (input, expected) => {
    const result = parseSettingsQrPayload(input);
    expect(result.ok ? result.settings : result.error).toEqual(expected);
  });
});

describe("import", () => {
  it("stores chosen groups, clears what is blank, logs the TSE out and announces one save", () => {
    writeSettings([
      ["company", "Alt"],
      ["tseauthtoken", "alt"],
    ]);
    const saves: string[] = [];
    const stop = onSettingsSaved((tag) => saves.push(tag));
    const settings = { tsebindpin: "1", company: "", smtphost: "mail" };
    expect(applySettingsQrPayload(settings, { groups: ["tse", "baseinfo"] })).toEqual([
      "company",
      "tsebindpin",
      "tseauthtoken",
    ]);
    stop();
    expect(["company", "tsebindpin", "tseauthtoken", "smtphost"].map(getSetting)).toEqual(["", "1", "", ""]);
    expect(saves).toEqual(["qrImport"]);
  });

  it("changes nothing when one setting can't be stored", () => {
    setSetting("company", "Alt");
    getDatabase().execute(
      "CREATE TEMP TRIGGER full BEFORE UPDATE ON settings WHEN NEW.key = 'city' BEGIN SELECT RAISE(ABORT, 'full'); END",
    );
    expect(() => applySettingsQrPayload({ company: "Neu", city: "Ulm" })).toThrow("full");
    getDatabase().execute("DROP TRIGGER full");
    expect(getSetting("company")).toBe("Alt");
  });

  it.each([
    ["smtpport", "99999999"],
    ["syncport", "0"],
    ["tseserverport", "443/x"],
    ["synchost", "a.example/@b.example"],
    ["smtphost", "mail.example?x"],
    ["synccert", "-----BEGIN"],
    ["currency", "Euro"],
    ["cashregisterid", "A;B"],
    ["sumupapikey", "geheim"],
    ["receiptnextnumber", "abc"],
    ["receiptnextnumber", "99999999999999999999999"],
    ["receiptnextnumber", "-1"],
    ["customlanguage", '{"common":7}'],
    ["customtheme", "rot"],
  ])("refuses %s %j, as the forms do, and stores nothing else either", (key, value) => {
    expect(() => applySettingsQrPayload({ company: "Neu", [key]: value })).toThrow(`„${key}“`);
    expect([getSetting("company"), getSetting(key)]).toEqual(["", ""]);
    applySettingsQrPayload({ [key]: " " });
  });

  it.each([
    ["another account", { sumupmerchantcode: "MERCH002" }],
    ["another key", { sumupapikey: "sup_sk_2" }],
    ["a blank account", { sumupmerchantcode: "" }],
  ])("takes over no card settings with %s during a card payment, but all others", (_what, sumup) => {
    resetTill();
    const account = { sumupmerchantcode: "MERCH001", sumupapikey: "sup_sk_1" };
    writeSettings(Object.entries(account));
    beginAttempt(openReceiptWith({}), { id: "sumup-1", readerId: "r" });
    const settings = { company: "Neu", ...account, ...sumup };
    expect(() => applySettingsQrPayload(settings)).toThrow("offene Zahlung");
    expect(["company", ...Object.keys(account)].map(getSetting)).toEqual(["", ...Object.values(account)]);
    expect(applySettingsQrPayload(settings, { groups: ["baseinfo"] })).toEqual(["company"]);
    applySettingsQrPayload({ ...account, sumupreaderid: "r" });
    resetTill();
    applySettingsQrPayload(settings);
    expect(Object.keys(account).map(getSetting)).toEqual(Object.values({ ...account, ...sumup }));
  });

  const LOGINS = { syncauthtoken: "t", smtpuser: "u", smtppassword: "p", tsebindpin: "1" };
  const SERVERS = { synchost: "käse.example", smtphost: "mail.example", tseserverhost: "10.0.0.1" };
  it.each<[what: string, given: Record<string, string>, left: Record<string, string>]>([
    ["other servers", { synchost: "b.example", smtphost: "b.example", tseserverhost: "b.example" }, {}],
    ["no servers, and then others", { synchost: "", smtphost: "", tseserverhost: "" }, {}],
    [
      "the same ones, written differently",
      { synchost: " XN--Kse-qla.example.", smtphost: "Mail.Example", tseserverhost: "10.0.0.1" },
      LOGINS,
    ],
    [
      "one other server with its login",
      { smtphost: "b.example", smtppassword: "q" },
      { ...LOGINS, smtpuser: "", smtppassword: "q" },
    ],
    ["another port", { syncport: "444", smtpport: "25" }, LOGINS],
  ])("shows no server the login of another one: %s", (_what, given, left) => {
    writeSettings(Object.entries({ ...SERVERS, ...LOGINS }));
    const keys = applySettingsQrPayload(given);
    const stored = Object.fromEntries(Object.keys(LOGINS).map((key) => [key, getSetting(key)]));
    expect(stored).toEqual({ syncauthtoken: "", smtpuser: "", smtppassword: "", tsebindpin: "", ...left });
    expect(keys).toEqual(expect.arrayContaining(Object.keys(given)));
  });

  it("lets another shop's server begin with a wipe, and the same one go on", () => {
    const sync = { synchost: "a.example", syncport: "443", syncauthtoken: "t" };
    applySettingsQrPayload(sync);
    expect([getBoundSyncShop().host, isPendingShopWipe()]).toEqual(["a.example", false]);
    applySettingsQrPayload({ ...sync, synchost: "A.example", syncmandantid: "7" });
    expect([getBoundSyncShop(), isPendingShopWipe()]).toEqual([{ host: "a.example", mandantId: "7" }, false]);
    applySettingsQrPayload({ ...sync, synchost: "b.example" });
    expect([getBoundSyncShop().host, isPendingShopWipe(), getSetting("syncmandantid")]).toEqual([
      "a.example",
      true,
      "",
    ]);
  });
});

describe("picture", () => {
  const read = (dataUrl: string) => {
    const { width, height, getContext } = decodePngDataUrlToCanvas(dataUrl);
    return jsQR(new Uint8ClampedArray(getContext()!.getImageData().data), width, height)?.data;
  };

  it("has whole modules, a quiet zone and a centred place on the paper", () => {
    expect(buildSettingsQrBitmap("A", { maxCssSize: 400, pixelRatio: 2.6 })).toMatchObject({
      cssWidth: 377,
      cssHeight: 377,
      bitmapWidth: 1131,
    });
    const text = `{"company":"Bäckerei Ährengold","x":"${"y".repeat(400)}"}`;
    const printed = buildSettingsQrBitmap(text, {
      maxCssSize: 520,
      canvasWidth: 576,
      padTop: 16,
      padBottom: 32,
      pixelRatio: 1,
      caption: "Basisdaten",
    });
    expect(printed.bitmapWidth).toBe(576);
    expect(read(printed.dataUrl)).toBe(text);
    expect(() => buildSettingsQrBitmap("x".repeat(3000))).toThrow("zu viele Einstellungen");
  });

  it("wraps its caption and cuts words that are longer than a line", () => {
    expect(wrapCaptionText("  TSE, Synchronisation, SumUp ", 10)).toEqual(["TSE,", "Synchronis", "ation,", "SumUp"]);
    expect(wrapCaptionText(" ", 10)).toEqual([]);
  });
});
