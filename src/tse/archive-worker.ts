/*
 * Runs `readArchive` for each message and posts back either the archive, its buffer moved instead
 * of copied, or the text of the error.
 */
import { errorMessage } from "../base/values";
import { type ArchiveSource, readArchive, type TseArchive } from "./archive-reader";

export type ArchiveReply = { archive: TseArchive } | { error: string };

self.onmessage = async ({ data }: MessageEvent<ArchiveSource>) => {
  const send = (reply: ArchiveReply, transfer: Transferable[] = []) => self.postMessage(reply, { transfer });
  try {
    const archive = await readArchive(data);
    send({ archive }, [archive.bytes.buffer]);
  } catch (error) {
    send({ error: errorMessage(error) });
  }
};
