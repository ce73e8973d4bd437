/*
 * Tests the dialogs, messages and texts of the widgets in a gallery, whose scene, theme and
 * language come from the page's query. `openGallery` sets the shared `page`, and `dialogs` and
 * `focused` read whichever page was opened last. Keys, mouse and window size are driven as a user
 * would, then focus, open dialogs and positions are checked.
 */
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { findAccessibilityFaults } from "./harness/axe";
import { prepareGallery } from "./harness/gallery";

let page: Page;
const open = prepareGallery();

async function openGallery(query: string, width = 1280, height = 800): Promise<void> {
  page = await open(query, { viewport: { width, height } });
}

const dialogs = () => page.locator("[role=dialog]").count();
const focused = () => page.evaluate(() => document.activeElement?.getAttribute("data-testid"));

test("a dialog takes the focus, keeps it, and gives it back", async () => {
  await openGallery("scene=");
  await page.getByTestId("open").press("Enter");
  await page.getByRole("dialog", { name: "TSE" }).waitFor();
  expect(await focused()).toBe("dialog-gallery");
  // Tab must go round within the dialog: after each press the focus has to be inside it still.
  for (let presses = 0; presses < 6; presses++) {
    await page.keyboard.press("Tab");
    expect(await page.evaluate(() => Boolean(document.activeElement?.closest("[role=dialog]")))).toBe(true);
  }
  await page.keyboard.press("Escape");
  expect(await dialogs()).toBe(0);
  expect(await focused()).toBe("open");
});

test("Escape and the browser's Back ask the dialog opened last, and only once for a held key", async () => {
  await openGallery("scene=stack");
  await expect.poll(dialogs).toBe(2);
  await page.keyboard.down("Escape");
  // A second press without a release counts as the repeat of a held key. It must not close the
  // dialog below; `getAttribute` would also fail if two dialogs were left.
  await page.keyboard.down("Escape");
  expect(await page.locator("[role=dialog]").getAttribute("data-testid")).toBe("dialog-gallery");
  await page.goBack();
  await expect.poll(dialogs).toBe(0);
  // Back closed the remaining dialog and did not leave the scene.
  expect(page.url()).toContain("scene=stack");
});

test("a message above a dialog can be read and dismissed", async () => {
  await openGallery("scene=pos-snackbar");
  await page.getByRole("button", { name: "Meldung" }).click();
  expect(await page.getByText("hochgeladen").count()).toBe(0);
  // The click on the message must not count as one beside the card, which would close the dialog.
  expect(await dialogs()).toBe(1);
});

test("the thumb of the scrollbar drags the body, and a tap beside the card closes", async () => {
  await openGallery("scene=pos", 800, 500);
  const thumb = (await page.getByTestId("pos-dialog-scrollbar-thumb").boundingBox())!;
  const lastLine = page.getByText("Signatur 11");
  await expect.poll(() => lastLine.isVisible()).toBe(true);
  // A line scrolled out of sight still counts as visible, so the test compares positions: dragging
  // the thumb down must move the line up by more than 20 px.
  const before = (await lastLine.boundingBox())!.y;
  await page.mouse.move(thumb.x + 2, thumb.y + 10);
  await page.mouse.down();
  await page.mouse.move(thumb.x + 2, thumb.y + 500, { steps: 5 });
  await page.mouse.up();
  expect((await lastLine.boundingBox())!.y).toBeLessThan(before - 20);
  await page.mouse.click(5, 300);
  expect(await dialogs()).toBe(0);
});

test("an open dialog keeps its layout while the window turns, and its Close button in reach", async () => {
  await openGallery("scene=pos", 800, 1280);
  await page.setViewportSize({ width: 1280, height: 600 });
  expect(await page.getByTestId("columns-row").count()).toBe(0);
  // The click fails if the button can't be brought into the window, now only 600 px high. Opened
  // again, the dialog takes the layout for the new size.
  await page.getByTestId("dialog-gallery-close").click();
  await page.getByTestId("open").click();
  await page.getByTestId("dialog-gallery").waitFor();
  expect((await page.getByTestId("dialog-gallery").boundingBox())!.width).toBe(620);
});

test("every widget has a name and a valid role", async () => {
  for (const query of ["scene=", "scene=pos", "scene=app&theme=dark", "scene=pos-snackbar&theme=gruvbox"]) {
    await openGallery(query);
    expect(await findAccessibilityFaults(page), query).toEqual([]);
    await page.close();
  }
});

test("a till set to English never paints German", async () => {
  page = await open("language=en", {}, () => {
    const seen = new Set<string>();
    Object.assign(window, { seenTexts: seen });
    // The observer is called before the browser paints the change, so even a text that stands for
    // a single frame is noted. The body may not exist yet, hence the `?.`.
    new MutationObserver(() => seen.add(document.body?.textContent ?? "")).observe(document, {
      childList: true,
      subtree: true,
      characterData: true,
    });
  });
  await page.getByText("Save", { exact: true }).waitFor();
  const texts = await page.evaluate(() => [...(window as unknown as { seenTexts: Set<string> }).seenTexts].join("\n"));
  // Proves that texts were recorded at all; with none, the next check would pass for nothing.
  expect(texts).toContain("Cancel");
  expect(texts).not.toContain("Speichern");
});
