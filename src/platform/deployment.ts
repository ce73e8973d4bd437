/** What the maker or an installation sets and no screen does. `npm start -- --deployment FILE` overrides single fields. */
export interface Deployment {
  /** Whole address of the crash collector; empty: nothing is sent. */
  crashReportUrl: string;
  websiteUrl: string;
  /** Host secret key with which the TSEs in Epson printers are delivered. */
  epsonTseSecretKey: string;
  /** Host secret key that is tried when a TSE accepts neither the stored nor the delivered one. */
  epsonTseFallbackSecretKey: string;
}

export const DEFAULT_DEPLOYMENT: Deployment = {
  crashReportUrl: "",
  websiteUrl: "",
  epsonTseSecretKey: "TRIVALDO",
  epsonTseFallbackSecretKey: "QUMBHACR",
};

let deployment: Deployment = DEFAULT_DEPLOYMENT;

export function setDeployment(overrides: Partial<Deployment>): void {
  deployment = { ...DEFAULT_DEPLOYMENT, ...overrides };
}

export function getDeployment(): Deployment {
  return deployment;
}
