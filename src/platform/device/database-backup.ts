/*
 * Offers the host's backup methods to the page, passing them through except for the choice of a
 * file: that happens here, and the file is sent over piece by piece before the host checks it.
 */
import { type DatabaseBackupHost, type DatabaseBackupModule, DB_IMPORT_CANCELLED } from "../database-backup";
import { pickFile } from "./file-pickers";
import type { HostConnection } from "./host-connection";

/** A database may be larger than the page's memory. */
const PIECE_BYTES = 4_000_000;

export function databaseBackupOf(host: HostConnection): DatabaseBackupModule | undefined {
  const remote = host.module<DatabaseBackupHost>("DatabaseBackup");
  if (!remote) return undefined;
  return {
    exportDatabase: remote.exportDatabase,
    exportSlimDatabase: remote.exportSlimDatabase,
    dropDatabase: remote.dropDatabase,
    async pickDatabase() {
      const file = await pickFile(DB_IMPORT_CANCELLED);
      let position = 0;
      // An empty file still sends one empty piece at 0; 9,000,000 bytes go out at 0, 4,000,000 and
      // 8,000,000.
      do {
        const piece = await file.slice(position, position + PIECE_BYTES).arrayBuffer();
        await remote.receiveDatabase(new Uint8Array(piece), position);
        position += PIECE_BYTES;
      } while (position < file.size);
      return remote.prepareDatabase();
    },
  };
}
