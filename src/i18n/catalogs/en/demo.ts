/**
 * English texts for demo mode, with links for testing and reporting and a reset of the till's
 * serial number. The addresses are entries like the texts, so each language carries its own copy,
 * and a changed address must be changed in both.
 */
export const demo = {
  title: "Demo mode",
  body: "This till runs in demo mode. Do not use it for real sales.",
  detailsLead: "Test card payments with the virtual SumUp Solo reader:",
  virtualSoloUrl: "https://virtual-solo.sumup.com/",
  bugReportLead: "Report a problem in the forum:",
  forumUrl: "https://forum.kolvani.example/",
  androidApkLead: "Download the Android app:",
  resetPosSerialButton: "Reset POS serial number",
  resetPosSerialConfirmMessage: "The till gets a new serial number. The TSE must then be bound again. Continue?",
  resetPosSerialDone: "POS serial reset: {{id}}",
  resetPosSerialFailed: "Could not reset the POS serial number",
};
