/*
 * Tests the admin, base info, language catalog, customer display, e-mail, backup and UI settings
 * through the real store. Cases save through the public functions and then look at both the
 * getters and the raw keys, since several values are normalised on one side only. The collected
 * tags show which group each save announced.
 */
import { beforeEach, describe, expect, it } from "vitest";
import { closeDatabase } from "../database";
import { getSetting, onSettingsSaved, setSetting } from "../settings-store";
import { getAdminSettings, hasAdminPin, matchesAdminPin, saveAdminSettings } from "./admin";
import { getBaseInfoSettings, saveBaseInfoSettings } from "./base-info";
import { getCustomLanguage, setCustomLanguage } from "./custom";
import {
  getCustomerDisplayTargetId,
  isCustomerDisplayMode,
  isCustomerDisplayOn,
  setCustomerDisplayOn,
  setCustomerDisplayTargetId,
} from "./customer-display";
import { getEmailSettings, saveEmailSettings } from "./email";
import { isS3BackupConfigured, parseS3BucketConfig, saveS3BackupSettings } from "./s3-backup";
import { getUiSettings, saveUiSettings } from "./ui";

let tags: string[] = [];
// Stays registered for the whole file and pushes into whichever array the variable holds at that
// moment.
onSettingsSaved((tag) => tags.push(tag));

beforeEach(() => {
  closeDatabase();
  tags = [];
});

it("gives a new till its defaults", () => {
  expect(getBaseInfoSettings()).toEqual({
    company: "",
    locationName: "",
    address: "",
    zip: "",
    city: "",
    currency: "",
    revenueTaxId: "",
    language: "de",
    receiptPrefix: "R-",
    receiptNumberLength: "5",
    receiptNextNumber: "0",
  });
  expect(getUiSettings()).toEqual({ tileSize: "large", tileColumns: 6, themeMode: "light" });
  // No PIN is set and none of the flags asks for one.
  expect(Object.values(getAdminSettings())).toEqual([false, false, false, false]);
  expect([isCustomerDisplayMode(), isCustomerDisplayOn(), getCustomerDisplayTargetId()]).toEqual([false, true, ""]);
});

it.each([
  [" EN ", "en"],
  ["Custom", "custom"],
  ["fr", "de"],
  [null, "de"],
])("stores the language %j as %s", (given, stored) => {
  // Only the language is normalised. The company keeps its blanks, and the empty prefix is stored
  // as it is but reads back as "R-".
  saveBaseInfoSettings({ language: given, company: " Laden ", receiptPrefix: "" });
  expect([getSetting("language"), getSetting("company"), getSetting("receiptprefix")]).toEqual([stored, " Laden ", ""]);
  expect([getBaseInfoSettings().receiptPrefix, tags]).toEqual(["R-", ["baseinfo"]]);
});

it("takes tile size and theme exactly or not at all", () => {
  saveUiSettings({ tileSize: "small", themeMode: "dark" });
  expect(getUiSettings()).toEqual({ tileSize: "small", tileColumns: 10, themeMode: "dark" });
  // The theme must match exactly, so "DARK" reads as light. The tile size was not given and stays
  // "small".
  saveUiSettings({ themeMode: "DARK" });
  expect(getUiSettings()).toMatchObject({ tileSize: "small", themeMode: "light" });
  // Every plain object inherits a member called toString, so a careless lookup by name would
  // accept this as a size.
  saveUiSettings({ tileSize: "toString" });
  expect(getSetting("uitilesize")).toBe("large");
});

describe("admin PIN", () => {
  it("is kept as a salted record and opens with blanks around it", () => {
    saveAdminSettings({ adminPin: " 1234 ", requireAdminForSettings: true });
    const record = getSetting("adminpin");
    // The 16 salt bytes make 32 hex digits and the 32 key bytes make 64.
    expect(record).toMatch(/^pbkdf2-sha256\$\d+\$[0-9a-f]{32}\$[0-9a-f]{64}$/);
    // The last candidate is the record itself: knowing the stored text must not be enough to pass.
    expect(["1234", " 1234", "12345", "", record].map(matchesAdminPin)).toEqual([true, true, false, false, false]);
    saveAdminSettings({ adminPin: "1234" });
    // The same PIN gets a new salt with each save, so the records differ.
    expect(getSetting("adminpin")).not.toBe(record);
    // A PIN of blanks removes the stored one, while the flag that was not given keeps its value.
    saveAdminSettings({ adminPin: " " });
    expect([hasAdminPin(), matchesAdminPin(""), getAdminSettings().requireAdminForSettings]).toEqual([
      false,
      false,
      true,
    ]);
  });

  it("verifies a record made elsewhere with another iteration count", () => {
    // PBKDF2-HMAC-SHA-256 of "1234" with 1000 rounds, computed with Node's crypto module.
    setSetting(
      "adminpin",
      "pbkdf2-sha256$1000$000102030405060708090a0b0c0d0e0f$2240ea2a22754a3c4610356ef8e4d7acf25af2ac3d2d11866de97a8b7812c52c",
    );
    expect(["1234", "1235"].map(matchesAdminPin)).toEqual([true, false]);
  });

  it("lets no PIN match a record that would take minutes, nor the record itself", () => {
    // The count of 100,000,000 is above the limit of 1,000,000, so the comparison gives up before
    // deriving a key. A PIN still counts as set, so the till does not fall open.
    const record = `pbkdf2-sha256$100000000$${"0".repeat(32)}$${"0".repeat(64)}`;
    setSetting("adminpin", record);
    // It would take longer than a test may.
    expect([hasAdminPin(), ...["1234", record].map(matchesAdminPin)]).toEqual([true, false, false]);
  });

  it("turns the plain PIN of an older database into a record with the next save", () => {
    setSetting("adminpin", " geheim ");
    // A plain PIN is compared without surrounding blanks but with regard to case.
    expect(["geheim", "Geheim"].map(matchesAdminPin)).toEqual([true, false]);
    // Even a save without fields converts the plain PIN, and the same PIN must still match
    // afterwards.
    saveAdminSettings({});
    expect([getSetting("adminpin").includes("geheim"), matchesAdminPin("geheim"), tags]).toEqual([
      false,
      true,
      ["admin"],
    ]);
  });
});

it("stores a custom catalog as compact JSON and anything else as none", () => {
  setCustomLanguage({ common: { ok: "Jo" } });
  expect([getSetting("customlanguage"), getCustomLanguage()]).toEqual([
    '{"common":{"ok":"Jo"}}',
    { common: { ok: "Jo" } },
  ]);
  // Each round must clear the key; the first one also removes the catalog saved above.
  for (const given of ["text", 5, null]) {
    setCustomLanguage(given);
    expect(getSetting("customlanguage")).toBe("");
  }
  // Valid JSON that is no object counts as no catalog, just like broken or empty text.
  for (const stored of ["[1]", "{", "5", ""]) {
    setSetting("customlanguage", stored);
    expect(getCustomLanguage()).toBeNull();
  }
});

it("empties the e-mail fields that a save leaves out", () => {
  saveEmailSettings({ emailSender: "a@b.de", smtpPassword: "x" });
  saveEmailSettings({ emailSender: "c@d.de" });
  // The values come in the order of the key map, with the sender first. The password from the
  // first save is gone because the second left it out.
  expect(Object.values(getEmailSettings())).toEqual(["c@d.de", "", "", "", "", "", ""]);
  expect(tags).toEqual(["email", "email"]);
});

it("stores the customer display's switch and target", () => {
  // Only a stored "0" switches the display off; a missing value means on, as the defaults test
  // shows.
  setCustomerDisplayOn(false);
  setCustomerDisplayTargetId(" 12 ");
  expect([isCustomerDisplayOn(), getSetting("customerdisplaytargetid"), tags]).toEqual([
    false,
    "12",
    ["customerdisplay", "customerdisplay"],
  ]);
});

// The scheme is accepted in either case, surrounding slashes are dropped and doubled ones
// collapse. In the last row the first part becomes the bucket and the rest the prefix "kasse/1/",
// which ends in exactly one slash.
it.each([
  ["", "", ""],
  ["  S3:///  ", "", ""],
  ["S3://laden/", "laden", ""],
  ["/laden/", "laden", ""],
  ["s3://laden//kasse/1//", "laden", "kasse/1/"],
])("reads the bucket text %j", (text, bucket, prefix) => {
  expect(parseS3BucketConfig(text)).toEqual({ bucket, prefix });
  saveS3BackupSettings({ bucket: text, accessKey: " a ", secretKey: "b" });
  // With both keys given, the bucket alone decides whether the backup counts as configured.
  expect([isS3BackupConfigured(), getSetting("s3backupaccesskey")]).toEqual([bucket !== "", "a"]);
});
