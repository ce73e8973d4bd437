export const settings = {
  title: "Einstellungen",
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
