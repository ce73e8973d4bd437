export const DB_IMPORT_CANCELLED = "DB_IMPORT_CANCELLED";

/** Why a chosen file can't become the till's database; a damaged or newer one bears the codes of the live one. */
export const DB_IMPORT_FOREIGN = "DB_IMPORT_FOREIGN";

export interface DatabaseExportResult {
  path: string;
  savedToPublicDownloads: boolean;
}

export interface SlimDatabaseExport {
  fileName: string;
  byteLength: number;
  /** Empty: even packed, it has more than the allowed number of bytes. */
  bytes: Uint8Array;
}

/** Receipts of the till that a chosen file lacks, or has only as they were before they were paid. */
export interface MissingReceipts {
  count: number;
  /** Time of the oldest, ISO 8601. */
  since: string;
}

/** What a chosen file would mean for the till. */
export interface DatabaseImport {
  missingReceipts: MissingReceipts | null;
  /** It went by mail, for which it lost all passwords and goods. */
  isMailedCopy: boolean;
}

/** Whole databases as files. The till's own stays open and in use throughout. */
export interface DatabaseBackupModule {
  exportDatabase(): Promise<DatabaseExportResult>;
  /** A copy that may leave the shop: without pictures, goods, credentials and what waits for its upload. */
  exportSlimDatabase(maxBytes: number): Promise<SlimDatabaseExport>;
  /** Lets the user choose a file and makes it ready to be exchanged for the till's database. */
  pickDatabase(): Promise<DatabaseImport>;
  /** Forgets the one that was made ready. */
  dropDatabase(): Promise<void>;
}

/** The device host's part: the file comes from the page, where the user is. */
export interface DatabaseBackupHost extends Omit<DatabaseBackupModule, "pickDatabase"> {
  /** The first piece, at 0, begins a new file. */
  receiveDatabase(piece: Uint8Array, position: number): Promise<void>;
  /** Checks what was received and brings it to the present layout. */
  prepareDatabase(): Promise<DatabaseImport>;
}
