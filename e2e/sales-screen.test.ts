import { expect, test } from "vitest";
import { serveGallery } from "./harness/gallery";

const open = serveGallery();

test("the status tile opens what it says, also right after a day closing", async () => {
  const page = await open("scene=sales");
  const status = page.getByTestId("receipt-nav-status");
  await status.getByText("Abschluss fällig").waitFor();
  await status.click();
  await page.evaluate(() => (globalThis as unknown as { closeDay(): Promise<unknown> }).closeDay());
  await status.getByText("Info").waitFor();
  await status.click();
  await expect.poll(() => page.getByTestId("log").textContent()).toBe("recon info");
});
