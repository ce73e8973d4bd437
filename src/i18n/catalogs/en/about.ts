/**
 * English texts about the app; {{id}} takes the serial number in one text and the build ID in the
 * other.
 */
export const about = {
  title: "About Kolvani",
  websiteLead: "Website:",
  websiteUrl: "https://www.kolvani.example/",
  cashRegisterId: "Cash register serial number: {{id}}",
  buildId: "Build ID: {{id}}",
};
