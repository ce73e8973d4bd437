/**
 * German texts for demo mode, covering links for testing and reporting as well as the reset of the
 * till's serial number. The confirmation warns that the TSE must be connected again afterwards,
 * and the success text takes the new serial number as {{id}}.
 */
export const demo = {
  title: "Demo-Modus",
  body: "Diese Kasse läuft im Demo-Modus. Verwenden Sie sie nicht für echte Verkäufe.",
  detailsLead: "Kartenzahlungen mit dem virtuellen SumUp Solo testen:",
  virtualSoloUrl: "https://virtual-solo.sumup.com/",
  bugReportLead: "Fehler im Forum melden:",
  forumUrl: "https://forum.kolvani.example/",
  androidApkLead: "Android-App herunterladen:",
  resetPosSerialButton: "Kassen-Seriennummer zurücksetzen",
  resetPosSerialConfirmMessage:
    "Die Kasse erhält eine neue Seriennummer. Danach muss die TSE neu verbunden werden. Fortfahren?",
  resetPosSerialDone: "POS-Seriennr. zurückgesetzt: {{id}}",
  resetPosSerialFailed: "Kassen-Seriennummer konnte nicht zurückgesetzt werden",
};
