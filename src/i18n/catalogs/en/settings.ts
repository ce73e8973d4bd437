export const settings = {
  title: "Settings",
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
