/**
 * German labels for the backup state; lastUpload needs its {{time}} token kept exactly as spelled,
 * since the time goes there.
 */
export const backupStatus = {
  state: "Status:",
  active: "Aktiv",
  stopped: "Angehalten",
  queuePending: "Uploads ausstehend",
  notConfigured: "Nicht konfiguriert",
  bucket: "Bucket:",
  region: "Region:",
  regionAuto: "Automatisch",
  lastUpload: "Letzter Upload: {{time}}",
};
