/**
 * German about texts; keys, order and {{id}} must match the English ones.
 */
export const about = {
  title: "Über Kolvani",
  websiteLead: "Website:",
  websiteUrl: "https://www.kolvani.example/",
  cashRegisterId: "Kassen-Seriennummer: {{id}}",
  buildId: "Build-ID: {{id}}",
};
