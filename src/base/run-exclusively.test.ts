import { expect, test } from "vitest";
import { runExclusively } from "./run-exclusively";

test("the first step begins within the call, also the next after a failure; others wait, even its own", async () => {
  const log: string[] = [];
  const inner: Promise<void>[] = [];
  const step = (name: string) => async () => void log.push(name);
  const first = runExclusively("printer", async () => {
    log.push("first");
    inner.push(runExclusively("printer", step("asked for by the first")));
    await null;
    log.push("first ends");
    throw new Error("paper");
  });
  expect(log).toEqual(["first"]);
  const last = runExclusively("printer", step("last"));
  await expect(first).rejects.toThrow("paper");
  await Promise.all([...inner, last]);
  expect(log).toEqual(["first", "first ends", "asked for by the first", "last"]);
  void runExclusively("printer", step("later"));
  expect(log.at(-1)).toBe("later");
});
