/*
 * Compares how long the till page stays blocked while it sells alone with how long it does while a
 * 200 MB archive is exported from a cloud TSE. The archive is built once here and handed out by
 * the peer, so its length is known and checked against what the page received. Timings come back
 * from the page itself, while the memory peak is read from the kernel, which is why the rows are
 * put together before the harness stops and the page's process ends.
 */
import { existsSync, readFileSync } from "node:fs";
import { fileURLToPath } from "node:url";
import type { Page } from "playwright-core";
import { DatabaseHarness } from "../e2e/database/harness";
import type {} from "../e2e/tse-page/main";
import { startCloudTse } from "../peers/cloud-tse";
import { buildTar } from "../peers/tse/tar";

const ARCHIVE_BYTES = 200_000_000;
const BLOCK_LIMIT_MS = 50;

/** The most that the page's process ever held, its workers included; only Linux tells. */
async function readPeakMemoryMb(page: Page): Promise<number> {
  const session = await page.context().browser()!.newBrowserCDPSession();
  const { processInfo } = await session.send("SystemInfo.getProcessInfo");
  // VmHWM is given in kB, so a line with 512000 becomes 512 MB. Without a /proc folder no renderer
  // passes the filter, and the maximum of nothing is -Infinity.
  const peaks = processInfo
    .filter(({ type, id }) => type === "renderer" && existsSync(`/proc/${id}/status`))
    .map(({ id }) => Number(/VmHWM:\s+(\d+)/.exec(readFileSync(`/proc/${id}/status`, "utf8"))?.[1]) / 1000);
  return Math.max(...peaks);
}

/** A cloud TSE's archive arrives while the till sells. */
export async function measureArchive() {
  const tse = await startCloudTse();
  const archive = buildTar([{ name: "a.log", content: Buffer.alloc(ARCHIVE_BYTES, "Käsekuchen") }]);
  // Hands out the finished buffer, so building the archive costs no time during the export.
  tse.unit.exportTar = () => archive;
  const pageFolder = fileURLToPath(new URL("../e2e/tse-page", import.meta.url));
  const harness = new DatabaseHarness(pageFolder, { tseCaCertificate: tse.caCertificate });
  try {
    await harness.start();
    const page = await harness.openPage();
    const { hostname, port } = new URL(tse.url);
    const binding = { serverHost: hostname, serverPort: port, bindPin: tse.bindPin, cashRegisterId: "KASSE-1" };
    const { size, alone, meanwhile } = await page.evaluate(async (binding) => {
      await loadTill();
      await till.bindCloud(binding);
      const pause = (durationMs: number) => new Promise((resolve) => setTimeout(resolve, durationMs));
      // The result is dropped: these two seconds only warm the page up.
      await till.sellDuring(pause(2_000));
      const alone = await till.sellDuring(pause(5_000));
      // Not awaited yet, because the running promise is what tells sellDuring when to stop
      // selling.
      const exporting = till.exportActiveTseTar();
      const meanwhile = await till.sellDuring(exporting);
      return { size: (await exporting).byteLength, alone, meanwhile };
    }, binding);
    if (size !== archive.length) throw new Error(`Of ${archive.length} bytes ${size} arrived`);
    // The new name longestMs is the one that the table's mark looks for. The first row carries no
    // limit and is therefore not judged.
    const toRow = (step: string, { blockedMs, ...rest }: typeof alone) => ({ step, ...rest, longestMs: blockedMs });
    return [
      toRow("Page blocked while it sells", alone),
      {
        ...toRow("The same while 200 MB arrive", meanwhile),
        limitMs: BLOCK_LIMIT_MS,
        peakMemoryMb: await readPeakMemoryMb(page),
      },
    ];
  } finally {
    await harness.stop();
    await tse.close();
  }
}
