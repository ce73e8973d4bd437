/*
 * Links the page's database channel to the host over a WebSocket, and connects only once the
 * page's first message has brought the key.
 */
import { serveChannel } from "../channel/worker-side";
import { createHostLink } from "./host-link";

/** The page's first message. */
const hostKey = new Promise<string>((resolve) => {
  self.addEventListener("message", ({ data }: MessageEvent<string>) => resolve(data), { once: true });
});

void serveChannel(async () => {
  const link = createHostLink(`${self.location.origin.replace(/^http/, "ws")}/database`, await hostKey);
  await link.connect();
  return link.answer;
});
