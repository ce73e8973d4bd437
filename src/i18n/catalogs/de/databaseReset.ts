export const databaseReset = {
  title: "Problem mit der Datenbank erkannt",
  description:
    "Die lokale Datenbank ist unvollständig oder beschädigt. Beim Fortfahren können Daten verloren gehen oder beschädigt werden. Setzen Sie die Datenbank zurück, um einen sauberen Zustand herzustellen — dabei werden alle lokalen Daten gelöscht.",
  detailsTitle: "Erkannte Probleme:",
};
