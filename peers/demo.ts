import type { Deployment } from "../src/platform/deployment";
import { startCrashCollector } from "./crash-collector";
import type { Peer } from "./peer";

interface DemoPeer {
  /** Fixed, since the demo till stores addresses in its settings. */
  port: number;
  start(port: number): Promise<{ peer: Peer; deployment: Partial<Deployment> }>;
}

/** Every simulated service of the demo. */
const DEMO_PEERS: DemoPeer[] = [
  {
    port: 47801,
    async start(port) {
      const peer = await startCrashCollector({ port });
      return { peer, deployment: { crashReportUrl: peer.reportUrl } };
    },
  },
];

/** Answers the deployment that points the till to them. */
export async function startDemoPeers(): Promise<Partial<Deployment>> {
  const started = await Promise.all(DEMO_PEERS.map(({ port, start }) => start(port)));
  for (const { peer } of started) console.log(`Simuliert: ${peer.name} auf ${peer.url}`);
  return Object.assign({}, ...started.map(({ deployment }) => deployment));
}
