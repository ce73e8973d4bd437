/*
 * Checks that connecting comes to an end although the peer's answer never does.
 */
import { expect, test, vi } from "vitest";
import { sendWithoutEnd } from "../../../peers/endless-sender";
import { startPeer } from "../../../peers/peer";
import { setDeployment } from "../../platform/deployment";
import { EposServiceDevice } from "./epos-service-device";

test("what sends without end at the printer's address is no printer", async () => {
  const peer = await startPeer({
    name: "no printer",
    answer: (_request, response) => void sendWithoutEnd(response.writeHead(200), "<html>"),
  });
  // Plain http is tried first and meets the peer, whose text gives no usable result. Then https on
  // port 1 fails with a TypeError, and that is what makes the code BROWSER_BLOCKED.
  setDeployment({ printerHttpPort: Number(new URL(peer.url).port), printerHttpsPort: 1 });
  // Without a limit on time, only that on its length ends the answer.
  const limit = vi.spyOn(AbortSignal, "timeout").mockImplementation(() => new AbortController().signal);
  const code = await new Promise((resolve) => new EposServiceDevice().connect("127.0.0.1", "", resolve));
  expect(code).toBe("BROWSER_BLOCKED");
  limit.mockRestore();
  await peer.close();
});
