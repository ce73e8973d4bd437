import { runtimeSingleton } from "../base/runtime-singleton";
import { type IsCurrent, SingleRun } from "../base/single-run";
import { getSyncCursors } from "../storage/settings/sync";
import { categoryWorker, deletedWorker, productWorker } from "./paging-workers";
import type { SyncWorker } from "./worker";

const GOODS_WORKERS: readonly SyncWorker[] = [categoryWorker, productWorker];

/**
 * Brings categories and products up to date. The server keeps its deletions apart from the goods, and what was removed
 * may have been put back under its old number: so goods are fetched after deletions, never beside them.
 */
class GoodsPass {
  private readonly runs = new SingleRun((isCurrent) => this.run(isCurrent));
  private readonly due = new Set<SyncWorker>();

  /** The workers whose kind has changed; the deletions come with each of them. Failures show in the status. */
  request(workers: readonly SyncWorker[]): void {
    if (workers.length === 0) return;
    for (const worker of workers) this.due.add(worker);
    this.runs.start()?.catch(() => {});
  }

  /** What the workers still get is dropped. */
  cancel(): void {
    this.runs.cancel();
    this.due.clear();
    for (const worker of [...GOODS_WORKERS, deletedWorker]) worker.cancel();
  }

  /** Ends when the last deletions left the goods as they were: each further round needs newer deletions. */
  private async run(isCurrent: IsCurrent): Promise<void> {
    while (isCurrent()) {
      const isBehind = await this.fetchDeletions();
      if (!isCurrent()) return;
      const workers = GOODS_WORKERS.filter((worker) => isBehind || this.due.has(worker));
      this.due.clear();
      if (workers.length === 0) return;
      await Promise.allSettled(workers.map((worker) => worker.requestRun()));
    }
  }

  /** Answers whether goods have to be fetched once more. Without the deletions, new goods still come. */
  private async fetchDeletions(): Promise<boolean> {
    const before = getSyncCursors();
    await deletedWorker.requestRun().catch(() => {});
    const after = getSyncCursors();
    return (
      before.lastChangedProduct !== after.lastChangedProduct || before.lastChangedCategory !== after.lastChangedCategory
    );
  }
}

export const goodsPass = runtimeSingleton("goodsPass", () => new GoodsPass());
