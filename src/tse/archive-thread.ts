import { type ArchiveSource, IncompleteArchiveError, type TseArchive } from "./archive-reader";
import type { ArchiveReply } from "./archive-worker";

/** Reads the archive in a worker of its own, whose memory goes with it. The source's bytes move there and are gone here. */
export async function readArchive(source: ArchiveSource): Promise<TseArchive> {
  const worker = new Worker(new URL("./archive-worker.ts", import.meta.url), { type: "module" });
  try {
    const reply = await new Promise<ArchiveReply>((resolve, reject) => {
      worker.onmessage = ({ data }) => resolve(data);
      worker.onerror = ({ message }) => reject(new Error(`The archive could not be read: ${message ?? "not loaded"}`));
      const moved = "json" in source ? [source.json] : source.parts;
      worker.postMessage(
        source,
        moved.map(({ buffer }) => buffer),
      );
    });
    if ("error" in reply) throw new IncompleteArchiveError(reply.error);
    return reply.archive;
  } finally {
    worker.terminate();
  }
}
