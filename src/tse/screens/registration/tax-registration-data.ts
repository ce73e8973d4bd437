/*
 * Gathers what a report of the till to the tax office needs from business settings, TSE settings,
 * device status and printer settings. `collectTseTaxRegistrationData` takes each source from its
 * argument or else from the app, lets overrides replace single values and passes the TSE part to
 * `describeTse`. The results are trimmed strings in which an empty one means unknown, and the
 * required ones among them are listed as missing. The first day of business is looked up
 * separately, by `getEarliestReceiptDate`, and isn't filled in by the collector.
 */
import { toText } from "../../../base/values";
import { APP_BUILD_ID, APP_VERSION } from "../../../platform/build-info";
import { getDeployment } from "../../../platform/deployment";
import { describeSerial } from "../../../sales/reconciliation";
import { initDatabase } from "../../../storage/database";
import { type BaseInfoSettings, getBaseInfoSettings } from "../../../storage/settings/base-info";
import { getPrinterSettings, isUsbTarget, type PrinterSettings } from "../../../storage/settings/printer";
import { getTseSettings, type TseSettings } from "../../../storage/settings/tse";
import { describeLeafCertificate, type LeafCertificateDescription } from "../../certificate";
import { getAggregateStatus, type TseStatus } from "../../status";

/**
 * With eight characters to a group and four groups to a line, a serial of 64 hex digits fills two
 * lines.
 */
const SERIAL_GROUP = 8;
const GROUPS_PER_LINE = 4;

export type MissingField = "company" | "revenueTaxId" | "address" | "cashRegisterId" | "tseSerial";

/**
 * For `cashRegisterId` and `bsiCertId` an empty string differs from null: it replaces the known
 * value and leaves the field blank, while null or undefined keeps the known value.
 */
export interface TseTaxRegistrationOverrides {
  filingType?: string | null;
  deviceCount?: string | number | null;
  acquisitionDate?: string | null;
  commissioningDate?: string | null;
  decommissioningDate?: string | null;
  decommissioningReason?: string | null;
  cashRegisterId?: string | null;
  bsiCertId?: string | null;
}

export interface TseTaxRegistrationData {
  generatedAt: string;
  filingType: "registration" | "deregistration";
  company: { name: string; locationName: string; address: string; zipCity: string; revenueTaxId: string };
  system: {
    kind: string;
    manufacturer: string;
    model: string;
    softwareName: string;
    softwareVersion: string;
    cashRegisterId: string;
    deviceCount: string;
  };
  tse: {
    formFactor: string;
    vendor: string;
    bsiCertId: string;
    /**
     * Keeps the id found in the status or certificate even if an override replaces `bsiCertId`, so
     * the two can be compared.
     */
    detectedBsiCertId: string;
    serial: string;
    serialLines: string[];
    certValidTo: string;
    algorithm: string;
  };
  dates: {
    acquisitionDate: string;
    commissioningDate: string;
    decommissioningDate: string;
    decommissioningReason: string;
  };
  missingFields: MissingField[];
}

/**
 * A source that is null or left out is read from the app's own settings or status. An empty object
 * counts as given and stops that.
 */
export interface TseTaxRegistrationSources {
  baseInfo?: Partial<BaseInfoSettings> | null;
  tseSettings?: Partial<TseSettings> | null;
  tseStatus?: Partial<TseStatus> | null;
  printerSettings?: Partial<PrinterSettings> | null;
  overrides?: TseTaxRegistrationOverrides;
  now?: Date | number;
}

function trimmed(value: unknown): string {
  return toText(value).trim();
}

/**
 * Whitespace goes first, so the grouping doesn't depend on how the serial was written: "ab
 * cd1234567" becomes "abcd1234 567". An empty serial matches nothing, and the `?? []` turns that
 * into no lines.
 */
export function formatTseSerialBlocks(serial: unknown): string[] {
  const groups =
    toText(serial)
      .replace(/\s+/g, "")
      .match(new RegExp(`.{1,${SERIAL_GROUP}}`, "g")) ?? [];
  const lines: string[] = [];
  for (let start = 0; start < groups.length; start += GROUPS_PER_LINE) {
    lines.push(groups.slice(start, start + GROUPS_PER_LINE).join(" "));
  }
  return lines;
}

/**
 * The first candidate with a match wins, so the order of the arguments is their priority. Case
 * doesn't matter: "cn=bsi-x-12, o=y" gives "BSI-X-12", as the match ends at the comma.
 */
export function extractBsiCertId(...candidates: unknown[]): string {
  const ids = candidates.map((candidate) => /BSI-[a-z0-9-]+/i.exec(toText(candidate))?.[0]);
  return ids.find(Boolean)?.toUpperCase() ?? "";
}

/**
 * Cuts the text after ten characters without parsing it or changing the time zone. "2024-05-01
 * 00:30" gives "2024-05-01", and a value in another format is cut just the same.
 */
export function formatIsoDateOnly(value: unknown): string {
  return trimmed(value).slice(0, 10);
}

/**
 * Looks at paid and cancelled receipts alone, so one that is still open can't set the first day of
 * business.
 */
export function getEarliestReceiptDate(): string {
  try {
    const { rows } = initDatabase().execute(
      "SELECT MIN(created_at) AS earliest FROM receipts WHERE status IN ('paid', 'cancelled')",
    );
    // The stored time is converted to local time before it is cut, since the UTC text can carry
    // the previous day. Without a matching receipt MIN yields NULL, which doesn't parse as a date
    // and ends as an empty string.
    return formatIsoDateOnly(formatLocalMinute(Date.parse(toText(rows.item(0)?.earliest))));
  } catch {
    // A failing database gives the same answer as a till without receipts: no date is known.
    return "";
  }
}

function formatLocalMinute(now: Date | number): string {
  const time = new Date(now);
  // An invalid date would otherwise print as "NaN-NaN-NaN".
  if (Number.isNaN(time.getTime())) return "";
  const pad = (value: number) => String(value).padStart(2, "0");
  const date = [time.getFullYear(), pad(time.getMonth() + 1), pad(time.getDate())].join("-");
  return `${date} ${pad(time.getHours())}:${pad(time.getMinutes())}`;
}

/**
 * A status that names its source decides alone, so "epson" stays hardware even if a cloud token is
 * still saved. Without such a source, a token or the cloud mode in the settings is enough.
 */
function isCloudTse(status: Partial<TseStatus>, settings: Partial<TseSettings>): boolean {
  if (status.source === "cloud" || status.source === "epson") return status.source === "cloud";
  return trimmed(settings.authToken) !== "" || settings.tseMode === "cloud";
}

/**
 * The certificate stands in just for a missing brand: first its organization, then that of its
 * issuer. Brand "Maker" with type "TSE1" gives "Maker / TSE1"; without the brand and with
 * organization "Org" it is "TSE1 / Org".
 */
function describeVendor({ brand, vendorType }: Partial<TseStatus>, certificate: LeafCertificateDescription): string {
  const organization = trimmed(brand) ? "" : certificate.organization;
  const issuer = trimmed(brand) || organization ? "" : certificate.issuerOrganization;
  return [brand, vendorType, organization, issuer].map(trimmed).filter(Boolean).join(" / ");
}

/**
 * Prefers what the device reports and fills gaps from its leaf certificate, which is where expiry
 * date and algorithm come from if the status lacks them.
 */
function describeTse(
  status: Partial<TseStatus>,
  settings: Partial<TseSettings>,
  overrides: TseTaxRegistrationOverrides,
): TseTaxRegistrationData["tse"] {
  const certificate = describeLeafCertificate(toText(status.leafCertificate), { algorithm: toText(status.algorithm) });
  const isUsb = isUsbTarget(toText(status.epsonHost));
  const hardware = isUsb ? "Hardware-TSE (Drucker-TSE / USB)" : "Hardware-TSE (Drucker-TSE)";
  // An id in the status is taken as it is. Just without one are the certificate's texts searched,
  // the subject first.
  const detectedBsiCertId =
    trimmed(status.bsiCertId) || extractBsiCertId(certificate.subject, certificate.serialNumber, certificate.title);
  // Grouping works on this described form, not on the raw serial, so a Base64 serial is already in
  // hex when it is split into blocks.
  const serial = describeSerial(trimmed(status.serial));
  return {
    formFactor: isCloudTse(status, settings) ? "Cloud-TSE" : hardware,
    vendor: describeVendor(status, certificate),
    bsiCertId: trimmed(overrides.bsiCertId ?? detectedBsiCertId),
    detectedBsiCertId,
    serial,
    serialLines: formatTseSerialBlocks(serial),
    certValidTo: formatIsoDateOnly(status.certificateExpirationDate) || formatIsoDateOnly(certificate.validTo),
    algorithm: trimmed(status.algorithm) || toText(certificate.algorithm),
  };
}

/**
 * Names the printer chosen for the TSE, or the first one if that id isn't found. Without printers,
 * or if the printer has no name, the plain model remains.
 */
function describeModel({ printers }: Partial<PrinterSettings>, { epsonPrinterId }: Partial<TseSettings>): string {
  const known = Array.isArray(printers) ? printers : [];
  const name = trimmed((known.find(({ id }) => id === epsonPrinterId) ?? known[0])?.name);
  return name ? `Kolvani-Kasse (${name})` : "Kolvani-Kasse";
}

/** Every fact that the tax office asks for when a till is reported, and a list of those that are missing. */
export function collectTseTaxRegistrationData(sources: TseTaxRegistrationSources = {}): TseTaxRegistrationData {
  const baseInfo = sources.baseInfo ?? getBaseInfoSettings();
  const tseSettings = sources.tseSettings ?? getTseSettings();
  const tseStatus = sources.tseStatus ?? getAggregateStatus();
  const printerSettings = sources.printerSettings ?? getPrinterSettings();
  const { overrides = {}, now = new Date() } = sources;

  const company = {
    name: trimmed(baseInfo.company),
    locationName: trimmed(baseInfo.locationName),
    address: trimmed(baseInfo.address),
    zipCity: [baseInfo.zip, baseInfo.city].map(trimmed).filter(Boolean).join(" "),
    revenueTaxId: trimmed(baseInfo.revenueTaxId),
  };
  const cashRegisterId = trimmed(overrides.cashRegisterId ?? tseStatus.cashRegisterId ?? tseSettings.cashRegisterId);
  const tse = describeTse(tseStatus, tseSettings, overrides);
  const required: [MissingField, unknown][] = [
    ["company", company.name],
    ["revenueTaxId", company.revenueTaxId],
    ["address", company.address && company.zipCity],
    ["cashRegisterId", cashRegisterId],
    ["tseSerial", tse.serial],
  ];
  return {
    generatedAt: formatLocalMinute(now),
    filingType: overrides.filingType === "deregistration" ? "deregistration" : "registration",
    company,
    system: {
      kind: "Kassen-App / Elektronisches Kassensystem",
      manufacturer: `Kolvani (${getDeployment().websiteUrl})`,
      model: describeModel(printerSettings, tseSettings),
      softwareName: "Kolvani",
      softwareVersion: `${APP_VERSION} (Build ${APP_BUILD_ID})`,
      cashRegisterId,
      deviceCount: trimmed(overrides.deviceCount) || "1",
    },
    tse,
    dates: {
      acquisitionDate: trimmed(overrides.acquisitionDate),
      commissioningDate: trimmed(overrides.commissioningDate),
      decommissioningDate: trimmed(overrides.decommissioningDate),
      decommissioningReason: trimmed(overrides.decommissioningReason),
    },
    missingFields: required.filter(([, value]) => !value).map(([field]) => field),
  };
}
