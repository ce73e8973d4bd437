/**
 * German texts for an offer to install the Android app, with two possible answers.
 */
export const androidOffer = {
  title: "Android-App installieren",
  body: "Installiere Kolvani als native App für bessere Performance und Offline-Nutzung auf diesem Gerät.",
  install: "Installieren",
  notNow: "Nicht jetzt",
};
