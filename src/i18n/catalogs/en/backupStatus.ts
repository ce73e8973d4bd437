/**
 * English labels for the backup state, its upload queue and its storage place; {{time}} takes the
 * last upload.
 */
export const backupStatus = {
  state: "Status:",
  active: "Active",
  stopped: "Stopped",
  queuePending: "Pending uploads",
  notConfigured: "Not configured",
  bucket: "Bucket:",
  region: "Region:",
  regionAuto: "Auto",
  lastUpload: "Last upload: {{time}}",
};
