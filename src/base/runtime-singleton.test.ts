import { expect, it, vi } from "vitest";
import { runtimeSingleton } from "./runtime-singleton";

it("creates one instance for each exact name, and tries again after a factory gave none", () => {
  const first = runtimeSingleton("constructor", () => ({ id: 1 }));
  expect(first).toEqual({ id: 1 });
  expect(runtimeSingleton("constructor", () => ({ id: 2 }))).toBe(first);
  expect(runtimeSingleton("Constructor", () => ({ id: 3 }))).toEqual({ id: 3 });

  const factory = vi.fn<() => string | null>().mockImplementationOnce(() => {
    throw new Error("not yet");
  });
  factory.mockReturnValueOnce(null).mockReturnValue("engine");
  expect(() => runtimeSingleton("late", factory)).toThrow("not yet");
  expect([1, 2, 3].map(() => runtimeSingleton("late", factory))).toEqual([null, "engine", "engine"]);
  expect(factory).toHaveBeenCalledTimes(3);
});
