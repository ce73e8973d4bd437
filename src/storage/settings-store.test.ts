/*
 * Checks the settings store against a real database, above all that its in-memory copy and table
 * `settings` agree after early writes, failed loads and rollbacks. Rows are often written by SQL,
 * past the store, and `invalidateSettingsCache` forces the next read to come from the table.
 */
import { beforeEach, describe, expect, it, vi } from "vitest";
import { closeDatabase, getDatabase, initDatabase, runInTransaction } from "./database";
import {
  getAllSettingsSnapshot,
  getDbVersion,
  getSetting,
  invalidateSettingsCache,
  notifySettingsSaved,
  onSettingsSaved,
  saveSettings,
  setSetting,
} from "./settings-store";

// The plain INSERTs below need a table without rows from the test before; a leftover 'company'
// would break the primary key.
beforeEach(() => {
  vi.restoreAllMocks();
  closeDatabase();
});

describe("settings store", () => {
  it("reads what is stored and nothing as empty text", () => {
    initDatabase().execute("INSERT INTO settings VALUES ('company', 'Laden'), ('city', NULL)");
    expect(["company", "city", "zip"].map(getSetting)).toEqual(["Laden", "", ""]);
  });

  // A copy begun with the written value alone would answer "" for `company`.
  it("keeps the stored settings when a value is written before the first read", () => {
    initDatabase().execute("INSERT INTO settings VALUES ('company', 'Laden'), ('city', 'Ulm')");
    setSetting("city", "Kiel");
    setSetting("zip");
    expect([getSetting("company"), getSetting("city")]).toEqual(["Laden", "Kiel"]);
    invalidateSettingsCache();
    expect(getAllSettingsSnapshot()).toEqual({ city: "Kiel", company: "Laden", dbversion: "2", zip: "" });
    // `toEqual` ignores the order of keys, so the sorting is checked apart. `dbversion` comes from
    // the schema creation.
    expect(Object.keys(getAllSettingsSnapshot())).toEqual(["city", "company", "dbversion", "zip"]);
    expect(getDbVersion()).toBe("2");
  });

  it("lets a failed first load reach the caller and loads again at the next read", () => {
    setSetting("adminpin", "record");
    invalidateSettingsCache();
    // Fails one call only; the second read reaches the real `execute`.
    vi.spyOn(getDatabase(), "execute").mockImplementationOnce(() => {
      throw new Error("disk I/O error");
    });
    expect(() => getSetting("adminpin")).toThrow("disk I/O error");
    expect(getSetting("adminpin")).toBe("record");
  });

  it("saves a group whole or not at all, and announces only a save", () => {
    const tags: string[] = [];
    const stop = onSettingsSaved((tag) => tags.push(tag));
    setSetting("city", "Ulm");
    // Lets "city" through and refuses "zip", so the save fails with its first row already written.
    initDatabase().execute(
      "CREATE TRIGGER refuse BEFORE INSERT ON settings WHEN new.key = 'zip' BEGIN SELECT RAISE(ABORT, 'full'); END",
    );
    expect(() =>
      saveSettings("baseinfo", [
        ["city", "Kiel"],
        ["zip", "1"],
      ]),
    ).toThrow("full");
    expect(getSetting("city")).toBe("Ulm");
    // The check before this may be answered from memory, the one after it reads the table.
    invalidateSettingsCache();
    expect([getSetting("city"), tags]).toEqual(["Ulm", []]);
    // Null is stored as empty text, while undefined leaves the key out of the table.
    saveSettings("baseinfo", [
      ["city", null],
      ["company", undefined],
    ]);
    expect([getSetting("city"), "company" in getAllSettingsSnapshot(), tags]).toEqual(["", false, ["baseinfo"]]);
    stop();
  });

  it("forgets settings that a transaction took back", () => {
    setSetting("receiptnextnumber", "4");
    // Fills the copy before the transaction, which must not leave "5" behind in it.
    expect(getSetting("receiptnextnumber")).toBe("4");
    expect(() =>
      runInTransaction(() => {
        saveSettings("baseinfo", [
          ["receiptnextnumber", "5"],
          ["city", "Ulm"],
        ]);
        throw new Error("no receipt");
      }),
    ).toThrow("no receipt");
    expect([getSetting("receiptnextnumber"), getSetting("city")]).toEqual(["4", ""]);
  });

  it("calls each listener once, past one that throws", () => {
    const listener = vi.fn();
    // The throwing listener is registered first, so that it would keep the other from its call.
    // That one is registered twice and still called once.
    const stops = [
      onSettingsSaved(() => {
        throw new Error("listener");
      }),
      onSettingsSaved(listener),
      onSettingsSaved(listener),
    ];
    notifySettingsSaved();
    expect(listener.mock.calls).toEqual([["settings"]]);
    for (const stop of stops) stop();
    notifySettingsSaved("ui");
    expect(listener).toHaveBeenCalledTimes(1);
    expect(() => onSettingsSaved(null as never)()).not.toThrow();
  });
});
