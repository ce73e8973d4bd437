/**
 * German texts for the case that another tab or window already holds the local database. They tell
 * the user to switch tabs or to close the others and reload.
 */
export const databaseLocked = {
  title: "Kasse bereits geöffnet",
  message: "Kolvani ist bereits in einem anderen Browser-Tab oder -Fenster geöffnet.",
  description:
    "Es kann immer nur ein Tab gleichzeitig auf die lokale Datenbank zugreifen, um Datenfehler zu vermeiden. Bitte wechseln Sie zum aktiven Tab oder schließen Sie andere Kolvani-Tabs und laden Sie neu.",
  reloadButton: "Neu laden",
  retryButton: "Erneut versuchen",
  badge: "Datenbank gesperrt",
};
