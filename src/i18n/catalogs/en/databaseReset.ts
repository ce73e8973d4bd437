export const databaseReset = {
  title: "Database problem detected",
  description:
    "The local database is incomplete or corrupted. Continuing may lose or corrupt data. Reset the database to restore a clean state — this deletes all local data.",
  detailsTitle: "Detected problems:",
};
