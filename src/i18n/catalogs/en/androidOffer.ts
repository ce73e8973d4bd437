/**
 * English texts for offering the Android app, to accept or put off.
 */
export const androidOffer = {
  title: "Install the Android app",
  body: "Install Kolvani as a native app for better performance and offline use on this device.",
  install: "Install",
  notNow: "Not now",
};
