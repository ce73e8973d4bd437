/**
 * English texts for the settings pages, the warning about unsaved changes and the section names.
 * email.databaseTooLarge quotes the title and the import section, so these must change together.
 */
export const settings = {
  title: "Settings",
  unsavedTitle: "Not saved yet",
  unsavedMessage: "Your changes on this page are not saved yet. Leaving the page loses them.",
  unsavedDiscard: "Discard",
  unsavedStay: "Keep editing",
  sections: {
    baseInfo: "Base info",
    admin: "Admin",
    email: "Email",
    sync: "Sync",
    printer: "Printer",
    sumup: "SumUp",
    tse: "TSE",
    ui: "UI",
    customerDisplay: "Customer display",
    importExport: "Import / Export",
  },
};
