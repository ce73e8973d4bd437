/*
 * Times in Chromium how long a receipt of 5 and of 200 lines takes to be drawn. The renderer is
 * bundled into one script that sets the global `paper`, and each size gets a new page, so that its
 * first run is a cold one and can be reported apart. The request crosses into the page once, the
 * runs happen there, and only the figures come back to become rows with their limits.
 */
import { chromium } from "playwright-core";
import { build, type Rolldown } from "vite";
import type * as renderer from "../src/printing/render/render-paper";
import { buildSampleRequest } from "../src/printing/screens/template-samples";
import { DEFAULT_RECEIPT_TEMPLATE } from "../src/printing/text/templates";

declare const paper: typeof renderer;

const RUNS = 40;
const LIMITS_MS = { 5: 30, 200: 150 };
const TASK_LIMIT_MS = 50;

async function bundleRenderer(): Promise<string> {
  const entry = new URL("../src/printing/render/render-paper.ts", import.meta.url).pathname;
  const [bundle] = (await build({
    configFile: false,
    publicDir: false,
    logLevel: "error",
    build: { write: false, lib: { entry, name: "paper", formats: ["iife"] } },
  })) as Rolldown.RolldownOutput[];
  return bundle!.output[0].code;
}

function createRequest(lineCount: number): renderer.ReceiptRenderRequest {
  const request = buildSampleRequest("receipt", DEFAULT_RECEIPT_TEMPLATE);
  const lines = Array.from({ length: lineCount }, (_, index) => ({
    id: String(index),
    productId: null,
    name: `Kräutertee aus der Region ${index}`,
    qty: 1 + (index % 3),
    price: 3.49 + index / 10,
    taxRate: index % 2 ? 7 : 19,
    rebatePct: index % 5 ? 0 : 12.5,
  }));
  return { ...request, receipt: { ...request.receipt, lines } };
}

/** In a browser, each receipt from its request to the picture that the screen shows. */
export async function measurePrinting() {
  const browser = await chromium.launch({ executablePath: process.env.CHROMIUM, args: ["--no-sandbox"] });
  try {
    const rows = [];
    for (const [lines, limitMs] of Object.entries(LIMITS_MS)) {
      const page = await browser.newPage();
      await page.addScriptTag({ content: await bundleRenderer() });
      const measured = await page.evaluate(
        async ({ request, runs }) => {
          const times: number[] = [];
          const taskTimes: number[] = [];
          for (let run = 0; run < runs; run++) {
            const startMs = performance.now();
            // Not awaited yet: the call returns when the renderer first gives way, and the clock
            // read next tells how long that took.
            const rendering = paper.renderPaidReceipt(request);
            // A long receipt gives way once.
            const firstTaskMs = performance.now() - startMs;
            await rendering;
            const wholeMs = performance.now() - startMs;
            // One break makes two tasks: if the first takes 20 ms of 90, the second has 70, and 70
            // is kept.
            taskTimes.push(Math.max(firstTaskMs, wholeMs - firstTaskMs));
            times.push(wholeMs);
          }
          // Read before the sort below, which reorders `times` in place.
          const [firstMs] = times;
          const [p95Ms, taskP95Ms] = [times, taskTimes].map(
            (all) => all.sort((a, b) => a - b)[Math.floor(runs * 0.95)],
          );
          return { firstMs, p95Ms, taskP95Ms };
        },
        { request: createRequest(Number(lines)), runs: RUNS },
      );
      const { firstMs, p95Ms, taskP95Ms } = measured;
      rows.push({ step: `Receipt with ${lines} lines`, firstMs, p95Ms, limitMs });
      rows.push({ step: "… its longest task", p95Ms: taskP95Ms, limitMs: TASK_LIMIT_MS });
      await page.close();
    }
    return rows;
  } finally {
    await browser.close();
  }
}
