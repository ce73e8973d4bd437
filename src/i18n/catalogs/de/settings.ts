/**
 * German texts for the settings pages, the warning about unsaved changes and the section names.
 * Texts in the email and sync groups quote some of these names, so renaming a section means
 * changing those too.
 */
export const settings = {
  title: "Einstellungen",
  unsavedTitle: "Noch nicht gespeichert",
  unsavedMessage: "Ihre Änderungen auf dieser Seite sind noch nicht gespeichert. Beim Verlassen gehen sie verloren.",
  unsavedDiscard: "Verwerfen",
  unsavedStay: "Weiter bearbeiten",
  sections: {
    baseInfo: "Basisdaten",
    admin: "Administrator",
    email: "E-Mail",
    sync: "Synchronisation",
    printer: "Drucker",
    sumup: "SumUp",
    tse: "TSE",
    ui: "Oberfläche",
    customerDisplay: "Kundendisplay",
    importExport: "Import / Export",
  },
};
