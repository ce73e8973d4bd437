/*
 * Checks when the disk reserve is made, given up and made again, with a simulated disk: `hasRoom`
 * decides whether a write succeeds, and `steps` records the order of events. Both platform calls
 * are mocked, and giving up the reserve is what normally creates room.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { getPlatform } from "../platform/platform";
import { runInTransaction } from "./database";
import { requireReserve, sendBefore, storeSurely } from "./reserve";

const FULL = Object.assign(new Error("database or disk is full"), { code: "SQLITE_FULL" });
let steps: string[] = [];
let hasRoom: boolean;

const write = (name: string) => {
  // Recorded before the failure, so refused attempts appear in `steps` too.
  steps.push(name);
  if (!hasRoom) throw FULL;
};

beforeEach(() => {
  const { sqlite } = getPlatform();
  vi.spyOn(sqlite, "makeReserve").mockImplementation(() => void steps.push("make"));
  vi.spyOn(sqlite, "giveUpReserve").mockImplementation(() => {
    steps.push("give up");
    hasRoom = true;
  });
  // The module remembers across tests whether the reserve is there; this sets it to present before
  // the steps are cleared.
  requireReserve();
  steps = [];
  hasRoom = false;
});

test("what has no room gets the reserve's, which is made again before the next sale", () => {
  requireReserve();
  storeSurely(() => write("sale"));
  requireReserve();
  requireReserve();
  expect(steps).toEqual(["sale", "give up", "sale", "make"]);
});

test("where other programs take the room of one part, the next one is given up", () => {
  const { sqlite } = getPlatform();
  let parts = 0;
  vi.spyOn(sqlite, "giveUpReserve").mockImplementation(() => {
    // Only the second part brings room. In the later sale the count starts at 3, so every part is
    // given up in vain and the error gets through.
    hasRoom = ++parts === 2;
  });
  storeSurely(() => write("sale"));
  hasRoom = false;
  expect(() => storeSurely(() => write("sale"))).toThrow("full");
});

test("within a transaction, all of it is repeated", () => {
  storeSurely(() =>
    runInTransaction(() => {
      steps.push("begin");
      // The inner call gives up nothing inside a transaction; it passes the error to the outer
      // one, which repeats from "begin".
      storeSurely(() => write("sale"));
    }),
  );
  expect(steps).toEqual(["begin", "sale", "give up", "begin", "sale"]);
});

test("a signature sent just before is stored ahead of its sale, and one without a sale is its sender's", async () => {
  const send = () => Promise.reject(FULL);
  const sent = sendBefore(send, () => write("signature"));
  // Runs before the rejection of `send` is handled, so the signature is still under way and gets
  // stored here; `sent` then resolves.
  storeSurely(() => write("sale"));
  await sent;
  expect(steps).toEqual(["sale", "give up", "signature", "sale"]);
  await expect(sendBefore(send, () => write("signature"))).rejects.toThrow("full");
});

test("any other failure leaves the reserve alone", () => {
  const fail = () => {
    throw new Error("locked");
  };
  expect(() => storeSurely(fail)).toThrow("locked");
  expect(steps).toEqual([]);
});

test("a reserve that can be neither made nor given up refuses no sale, and hides no full disk", () => {
  // Uses up the reserve, or `requireReserve` below would return without trying.
  storeSurely(() => write("sale"));
  const { sqlite } = getPlatform();
  const refuse = () => {
    throw Object.assign(new Error("permission denied"), { code: "EACCES" });
  };
  vi.spyOn(sqlite, "makeReserve").mockImplementation(refuse);
  vi.spyOn(sqlite, "giveUpReserve").mockImplementation(refuse);
  vi.spyOn(console, "error").mockReturnValue();
  requireReserve();
  hasRoom = false;
  expect(() => storeSurely(() => write("sale"))).toThrow("full");
});
