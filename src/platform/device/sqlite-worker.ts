import { serveChannel } from "../channel/worker-side";
import { createHostLink } from "./host-link";

void serveChannel(async () => {
  const link = createHostLink(`${self.location.origin.replace(/^http/, "ws")}/database`);
  await link.connect();
  return link.answer;
});
