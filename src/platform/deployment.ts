/** What the maker or an installation sets and no screen does. `npm start -- --deployment FILE` overrides single fields. */
export interface Deployment {
  /** Whole address of the crash collector; empty: nothing is sent. */
  crashReportUrl: string;
  websiteUrl: string;
  /** PEM text of an authority trusted besides the built-in ones: for a cloud TSE that runs in the shop's own network. */
  tseCaCertificate: string;
  /** Host secret key with which the TSEs in Epson printers are delivered. */
  epsonTseSecretKey: string;
  /** Host secret key that is tried when a TSE accepts neither the stored nor the delivered one. */
  epsonTseFallbackSecretKey: string;
  /** Issued by the card service for this application; empty: no card readers that log in with it. */
  sumUpAffiliateKey: string;
  /** Name under which the card service knows this application; empty: the affiliate key stands for it. */
  sumUpAppId: string;
  /** Where the card service answers. */
  sumUpApiOrigin: string;
  /** Cloud TSE of a demo installation, used for TSE settings left blank. */
  demoTseServerHost: string;
  demoTseServerPort: string;
  demoTseBindPin: string;
  /** Where receipt printers listen: for raw print data, and their web server without and with TLS. */
  printerRawPort: number;
  printerHttpPort: number;
  printerHttpsPort: number;
  /**
   * Where servers outside really are, for demo and tests: from "name:port" to "address:port". The till speaks to them
   * under their own names, so that certificates and signatures are checked as ever.
   */
  serverAddresses: Record<string, string>;
  /** PEM text of the authority that signed the certificates of these servers. */
  serverCaCertificate: string;
}

const DEFAULT_DEPLOYMENT: Deployment = {
  crashReportUrl: "",
  websiteUrl: "https://www.kolvani.example/",
  tseCaCertificate: "",
  epsonTseSecretKey: "TRIVALDO",
  epsonTseFallbackSecretKey: "QUMBHACR",
  sumUpAffiliateKey: "",
  sumUpAppId: "",
  sumUpApiOrigin: "https://api.sumup.com",
  demoTseServerHost: "",
  demoTseServerPort: "",
  demoTseBindPin: "",
  printerRawPort: 9100,
  printerHttpPort: 80,
  printerHttpsPort: 443,
  serverAddresses: {},
  serverCaCertificate: "",
};

/** Checks a deployment file's content; a misspelt field must not silently leave its default in force. */
export function parseDeployment(content: unknown): Partial<Deployment> {
  if (typeof content !== "object" || content === null || Array.isArray(content)) {
    throw new Error("Ein JSON-Objekt wird erwartet.");
  }
  for (const [name, value] of Object.entries(content)) {
    if (!Object.hasOwn(DEFAULT_DEPLOYMENT, name)) {
      throw new Error(`Unbekanntes Feld "${name}". Möglich sind: ${Object.keys(DEFAULT_DEPLOYMENT).join(", ")}.`);
    }
    const expected = typeof DEFAULT_DEPLOYMENT[name as keyof Deployment];
    if (typeof value !== expected) throw new Error(`Das Feld "${name}" muss vom Typ ${expected} sein.`);
  }
  return content;
}

let deployment: Deployment = DEFAULT_DEPLOYMENT;

export function setDeployment(overrides: Partial<Deployment>): void {
  deployment = { ...DEFAULT_DEPLOYMENT, ...overrides };
}

export function getDeployment(): Deployment {
  return deployment;
}
