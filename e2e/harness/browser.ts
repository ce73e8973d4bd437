/*
 * The last list of features replaces Playwright's own, so that what tests need of that one is here, too. Without the
 * first two, each window loads the suggestions of its address bar, which takes more of the machine than the till.
 */
const DISABLED_FEATURES = [
  "WebUIOmniboxPopup",
  "WebUIOmniboxAimPopup",
  "AvoidUnnecessaryBeforeUnloadCheckSync",
  "DestroyProfileOnBrowserClose",
  "HttpsUpgrades",
  "MediaRouter",
  "OptimizationHints",
  "PaintHolding",
];

/** How tests start Chromium. */
export const BROWSER = {
  executablePath: process.env.CHROMIUM ?? "/usr/bin/chromium",
  args: ["--no-sandbox", `--disable-features=${DISABLED_FEATURES}`],
};
