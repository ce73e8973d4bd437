export type DatabaseTrouble = "corrupt" | "missing" | "readOnly" | "newer" | "full";

/** By the codes of SQLite, of the file system and of the till's own checks. */
const TROUBLES: readonly [code: RegExp, trouble: DatabaseTrouble][] = [
  [/^SQLITE_(CORRUPT|NOTADB)/, "corrupt"],
  [/^DATABASE_MISSING$/, "missing"],
  [/^(SQLITE_(READONLY|CANTOPEN|PERM|AUTH)|EACCES$|EPERM$|EROFS$)/, "readOnly"],
  [/^DATABASE_NEWER$/, "newer"],
  // The second: there was no room for the file beside the database that its connections share.
  [/^(SQLITE_FULL|SQLITE_IOERR_SHMSIZE|ENOSPC$|EDQUOT$)/, "full"],
];

/** What is wrong with the database file, where a user can do something about it. */
export function findDatabaseTrouble(error: unknown): DatabaseTrouble | undefined {
  const code = String((error as { code?: unknown } | null | undefined)?.code ?? "");
  return TROUBLES.find(([codes]) => codes.test(code))?.[1];
}
