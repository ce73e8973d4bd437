/**
 * German texts for a damaged local database and its reset. The wording promises an order: a copy
 * is stored first, and if that fails, nothing is deleted. A reset that deleted before copying
 * would make copyFailed untrue. The cause goes into {{cause}}, the file into {{place}}.
 */
export const databaseReset = {
  title: "Problem mit der Datenbank erkannt",
  description:
    "Die lokale Datenbank ist unvollständig oder beschädigt. Beim Fortfahren können Daten verloren gehen oder beschädigt werden. Setzen Sie die Datenbank zurück, um einen sauberen Zustand herzustellen — dabei werden alle lokalen Daten gelöscht.",
  detailsTitle: "Erkannte Probleme:",
  copyFirst: "Vorher wird eine Kopie der Datenbank gespeichert.",
  copyFailed: "Nichts wurde gelöscht, weil sich keine Kopie der Datenbank speichern ließ: {{cause}}",
  copyKept:
    "Die alten Daten liegen in der Datei {{place}}. Bewahren Sie sie auf: Das Gesetz verlangt es für Belege. Sie enthält auch Passwörter und gehört nicht in fremde Hände.",
  setUpAgain:
    "Richten Sie als Nächstes die TSE neu ein. Ändern Sie außerdem den Präfix der Belegnummern, denn diese beginnen wieder bei 1.",
};
