import { join } from "node:path";
import type { Deployment } from "../src/platform/deployment";
import { startCloudTse } from "./cloud-tse";
import { startCrashCollector } from "./crash-collector";
import type { Peer } from "./peer";
import { createSigningUnit } from "./tse/signing-unit";

interface DemoPeer {
  /** Fixed, since the demo till stores addresses in its settings. */
  port: number;
  start(port: number, folder: string): Promise<{ peer: Peer; deployment: Partial<Deployment> }>;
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
  {
    port: 47802,
    async start(port, folder) {
      // Receipts left open yesterday are paid today: the TSE must still know them.
      const peer = await startCloudTse({ port, unit: createSigningUnit(65, join(folder, "cloud-tse.jsonl")) });
      const deployment = {
        tseCaCertificate: peer.caCertificate,
        demoTseServerHost: "127.0.0.1",
        demoTseServerPort: String(port),
        demoTseBindPin: peer.bindPin,
      };
      return { peer, deployment };
    },
  },
];

/** Answers the deployment that points the till to them. What they keep lies in the folder. */
export async function startDemoPeers(folder: string): Promise<Partial<Deployment>> {
  const started = await Promise.all(DEMO_PEERS.map(({ port, start }) => start(port, folder)));
  for (const { peer } of started) console.log(`Simuliert: ${peer.name} auf ${peer.url}`);
  return Object.assign({}, ...started.map(({ deployment }) => deployment));
}
