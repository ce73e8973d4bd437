import { expect, test, vi } from "vitest";
import { type IsCurrent, SingleRun } from "./single-run";

test("one run at a time, one more for all who asked meanwhile, and a cancelled one is nobody's any more", async () => {
  const runs: { isCurrent: IsCurrent; end: (value: string) => void; fail: (error: Error) => void }[] = [];
  const onRerunFailed = vi.fn();
  const single = new SingleRun(
    (isCurrent) => new Promise<string>((end, fail) => runs.push({ isCurrent, end, fail })),
    onRerunFailed,
  );
  const first = single.start();
  expect([single.start(), single.start()]).toEqual([null, null]);
  runs[0]!.end("a");
  expect(await first).toBe("a");
  expect(runs).toHaveLength(2);
  runs[1]!.fail(new Error("offline"));
  await vi.waitFor(() => expect(onRerunFailed).toHaveBeenCalledOnce());
  expect(single.isRunning).toBe(false);

  const old = single.start();
  void single.start();
  single.cancel();
  const next = single.start();
  expect(runs.map(({ isCurrent }) => isCurrent())).toEqual([false, false, false, true]);
  runs[2]!.end("old");
  await old;
  expect(runs[3]!.isCurrent()).toBe(true);
  runs[3]!.end("new");
  expect(await next).toBe("new");
  expect(runs).toHaveLength(4);
});
