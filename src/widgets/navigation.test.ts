/*
 * Walks the shared screen stack through one session, where each step builds on the one before,
 * since the stack outlives single calls.
 */
import { expect, test } from "vitest";
import { pressBack } from "../platform/back-button";
import { navigationRef } from "./navigation";

const names = () => navigationRef.getRoutes().map((route) => route.name);

test("a screen opens once, takes new parameters while open, and the back button leaves it but never the first", () => {
  navigationRef.navigate("Settings");
  // Without a first screen `navigate` returns at once; nothing is queued for after `start`.
  expect(names()).toEqual([]);
  navigationRef.start("Pos");
  navigationRef.navigate("Settings", { section: "tse" });
  const key = navigationRef.getRoutes()[1]?.key;
  navigationRef.navigate("Settings", { section: "printer" });
  expect(navigationRef.getRoutes()[1]).toEqual({ key, name: "Settings", params: { section: "printer" } });
  expect([pressBack(), names(), pressBack(), names()]).toEqual([true, ["Pos"], false, ["Pos"]]);
});
