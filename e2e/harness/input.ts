import type { Locator, Page } from "playwright-core";

/*
 * Input at a pace of its own. The till tells a scanner from a person, and a double click from two clicks, by the time
 * between them, and on a busy machine the test runner gets slow: so each event says when it happened.
 */

const KEY_PAUSE_MS = 1;
const CLICK_PAUSE_MS = 40;

/** "\n" is Enter. The keys are pressed one after the other, without waiting for the page. */
export async function typeAsScanner(page: Page, keys: string, firstAtMs = Date.now()): Promise<void> {
  const devTools = await page.context().newCDPSession(page);
  const presses = [...keys].flatMap((text, index) => {
    const isEnter = text === "\n";
    const event = {
      key: isEnter ? "Enter" : text,
      windowsVirtualKeyCode: isEnter ? 13 : text.charCodeAt(0),
      timestamp: (firstAtMs + index * KEY_PAUSE_MS) / 1000,
    };
    return [
      devTools.send("Input.dispatchKeyEvent", { ...event, type: "keyDown", text: isEnter ? "\r" : text }),
      devTools.send("Input.dispatchKeyEvent", { ...event, type: "keyUp" }),
    ];
  });
  await Promise.all(presses);
  await devTools.detach();
}

export async function doubleClick(control: Locator): Promise<void> {
  await control.hover();
  const { x, y, width, height } = (await control.boundingBox())!;
  const devTools = await control.page().context().newCDPSession(control.page());
  const startMs = Date.now();
  const events = (["mousePressed", "mouseReleased", "mousePressed", "mouseReleased"] as const).map((type, index) =>
    devTools.send("Input.dispatchMouseEvent", {
      type,
      x: x + width / 2,
      y: y + height / 2,
      button: "left",
      clickCount: index < 2 ? 1 : 2,
      timestamp: (startMs + index * CLICK_PAUSE_MS) / 1000,
    }),
  );
  await Promise.all(events);
  await devTools.detach();
}
