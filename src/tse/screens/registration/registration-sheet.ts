/*
 * Turns the collected registration data into wrapped, styled rows, which serve both the bitmap and
 * the plain text. `createSheet` owns one row list, and the section functions append to it, so the
 * order of the calls is the order on paper. Missing values become lines of underscores to be
 * filled in by hand, while some optional facts are left out altogether. Wrapping happens here;
 * whoever draws the rows needs just their font, alignment and gaps.
 */
import { RECEIPT_BITMAP_WIDTH } from "../../../printing/render/raster";
import { wrapText } from "../../../printing/text/wrap-text";
import type { TseTaxRegistrationData } from "./tax-registration-data";

/**
 * Wrapping keeps this much free on both sides, and the bitmap starts its left-aligned text at its
 * own margin of 12. The two values belong together.
 */
const MARGIN = 12;
/**
 * Narrow paper is still wrapped for this width: a width of 100 gives 240 / 12 = 20 columns in font
 * A, more than the paper shows.
 */
const MIN_USABLE_WIDTH = 240;
/**
 * Decides where lines break, whereas the bitmap centres text by the widths in FONTS. If the two
 * disagree, lines come out too long or too short.
 */
const CHARACTER_WIDTH = { A: 12, B: 9 };
const WRAPPED_GAP = 2;
const DEFAULT_GAP = 3;
/**
 * Next to a label of up to 16 characters this still fits on a line of 46 columns: 16 + 2 + 28.
 */
const BLANK = "_".repeat(28);
const DATE_BLANK = "____.____.________";
export const MEIN_ELSTER_HOST = "www.elster.de";

export interface TseTaxRegistrationRow {
  text: string;
  font: "A" | "B";
  bold: boolean;
  align: "left" | "center";
  doubleHeight: boolean;
  gapAfter: number;
}

type RowStyle = Partial<Omit<TseTaxRegistrationRow, "text" | "gapAfter">> & { gap?: number };

/**
 * Umlauts are spelt out here, as in the other fixed texts of the sheet ("ueber", "pruefen"); new
 * wording should follow.
 */
const NOTICE = `WICHTIGER HINWEIS: Die Anmeldung beim Finanzamt erfolgt ausschliesslich elektronisch ueber Mein ELSTER (${MEIN_ELSTER_HOST}) oder ueber Ihre Steuerberatung. Papierformulare existieren nicht. Frist: innerhalb 1 Monats nach Anschaffung / Inbetriebnahme bzw. Ausserbetriebnahme.`;

const STEPS = [
  `1) ${MEIN_ELSTER_HOST} -> Einloggen (oder an Steuerbuero geben).`,
  '2) Formulare & Leistungen -> Alle Formulare -> Sonstige Formulare -> "Mitteilung ueber elektronische Aufzeichnungssysteme (§ 146a Abs. 4 AO)".',
  "3) Stammdaten, Steuernummer & genaue Anschrift der Betriebsstaette eintragen (alle Kassen einer Betriebsstaette in einer Meldung).",
  "4) Obige Kassen- und TSE-Daten erfassen, Zusammenfassung pruefen und elektronisch absenden.",
];

/**
 * A width of 576 leaves 552 between the margins, which makes 46 columns in font A and 61 in font
 * B. The returned functions share `rows` and `columns` through the closure.
 */
function createSheet(width: number) {
  const usableWidth = Math.max(MIN_USABLE_WIDTH, width - 2 * MARGIN);
  const columns = {
    A: Math.floor(usableWidth / CHARACTER_WIDTH.A),
    B: Math.floor(usableWidth / CHARACTER_WIDTH.B),
  };
  const rows: TseTaxRegistrationRow[] = [];

  // The requested gap goes below the last wrapped line, and the lines before it get the small one:
  // three lines with a gap of 6 end up with 2, 2 and 6.
  function add(text: string, style: RowStyle = {}): void {
    const { font = "A", bold = false, align = "left", doubleHeight = false, gap = DEFAULT_GAP } = style;
    const lines = wrapText(text, columns[font]);
    for (const [index, line] of lines.entries()) {
      const gapAfter = index === lines.length - 1 ? gap : WRAPPED_GAP;
      rows.push({ text: line, font, bold, align, doubleHeight, gapAfter });
    }
  }

  return {
    rows,
    add,
    // Exactly as many characters as font A has columns, so a rule spans the usable width and
    // doesn't wrap.
    rule: (character: "=" | "-") => add(character.repeat(columns.A), { gap: character === "=" ? 4 : 3 }),
    // Puts label and value on one line if they fit in font A; otherwise the label goes above in
    // small bold type with the value indented below.
    field(label: string, value: string, blank = BLANK): void {
      // A value of just spaces counts as missing and gets the blank.
      const shown = value.trim() || blank;
      const line = `${label}: ${shown}`;
      if (line.length <= columns.A) {
        add(line, { gap: 4 });
        return;
      }
      add(`${label}:`, { font: "B", bold: true, gap: 1 });
      // The two spaces count towards the width. A value that still has to wrap loses them, because
      // `wrapText` drops a leading indent when it breaks a text.
      add(`  ${shown}`, { gap: 5 });
    },
  };
}

type Sheet = ReturnType<typeof createSheet>;

function addSection(sheet: Sheet, title: string): void {
  sheet.rule("-");
  sheet.add(title, { bold: true, gap: 5 });
}

/**
 * Both kinds of filing are printed, and exactly one of them is checked and bold.
 */
function addHead(sheet: Sheet, isDeregistration: boolean): void {
  const centred = { bold: true, align: "center" } as const;
  sheet.add("DATENBLATT KASSENMELDUNG", { ...centred, doubleHeight: true, gap: 4 });
  sheet.add("Mitteilung gem. § 146a Abs. 4 AO", { ...centred, gap: 6 });
  sheet.rule("=");
  sheet.add(NOTICE, { font: "B", gap: 6 });
  const box = (isChecked: boolean) => (isChecked ? "[X]" : "[ ]");
  sheet.add(`${box(!isDeregistration)} Anmeldung / Inbetriebnahme`, { bold: !isDeregistration, gap: 2 });
  sheet.add(`${box(isDeregistration)} Ausserbetriebnahme / Abmeldung`, { bold: isDeregistration, gap: 6 });
}

function addCompany(sheet: Sheet, company: TseTaxRegistrationData["company"]): void {
  addSection(sheet, "1. UNTERNEHMEN & BETRIEBSSTAETTE");
  sheet.field("Unternehmen", company.name);
  // The name of the location is optional and skipped if unknown; the other fields stay as blanks
  // to fill in.
  if (company.locationName) sheet.field("Betriebsstaette", company.locationName);
  sheet.field("Strasse / Nr.", company.address);
  sheet.field("PLZ / Ort", company.zipCity);
  sheet.field("Steuernummer", company.revenueTaxId);
}

function addSystem(sheet: Sheet, system: TseTaxRegistrationData["system"]): void {
  addSection(sheet, "2. KASSENSYSTEM (eAS)");
  sheet.field("Art des Systems", system.kind);
  sheet.field("Hersteller", system.manufacturer);
  sheet.field("Modell", system.model);
  sheet.field("Software-Name", system.softwareName);
  sheet.field("Software-Version", system.softwareVersion);
  sheet.field("Kassen-Seriennr.", system.cashRegisterId);
  // The added note makes this 52 characters long for a single till, so at 46 columns the value
  // moves below its label.
  sheet.field("Anzahl Kassen am Standort", `${system.deviceCount} (alle gemeinsam melden)`);
}

function addTse(sheet: Sheet, tse: TseTaxRegistrationData["tse"]): void {
  addSection(sheet, "3. TSE-MODUL");
  sheet.field("Bauform", tse.formFactor);
  if (tse.vendor) sheet.field("Modul / Typ", tse.vendor);
  sheet.field("BSI-Zertifizierungs-ID", tse.bsiCertId);
  // The serial doesn't use `field`, because it can span several prepared lines: four groups of
  // eight with spaces take 35 columns, plus the indent of two.
  sheet.add("TSE-Seriennummer (Hex / Hashcode):", { font: "B", bold: true, gap: 2 });
  const serialLines = tse.serialLines.length ? tse.serialLines : [BLANK];
  for (const [index, line] of serialLines.entries()) {
    const gap = index === serialLines.length - 1 ? 5 : 2;
    // Looks at `tse.serialLines`, not at the local list, which also holds the blank. A known
    // serial is bold, the underscores are not.
    sheet.add(`  ${line}`, { bold: tse.serialLines.length > 0, gap });
  }
  if (tse.certValidTo) sheet.field("Zertifikat gueltig bis", tse.certValidTo);
  if (tse.algorithm) sheet.field("Algorithmus", tse.algorithm);
}

function addDates(sheet: Sheet, dates: TseTaxRegistrationData["dates"], isDeregistration: boolean): void {
  addSection(sheet, "4. ZEITPUNKTE");
  sheet.field("Datum Anschaffung", dates.acquisitionDate, DATE_BLANK);
  sheet.field("Datum Inbetriebnahme", dates.commissioningDate, DATE_BLANK);
  // A registration ends here, so it doesn't ask for a date and reason of decommissioning.
  if (!isDeregistration) return;
  sheet.field("Datum Ausserbetriebnahme", dates.decommissioningDate, DATE_BLANK);
  sheet.field("Grund Ausserbetriebnahme", dates.decommissioningReason);
}

/** The lines of the data sheet for the tax office, wrapped for a bitmap of that width. */
export function buildTseTaxRegistrationRows(
  data: TseTaxRegistrationData,
  { width = RECEIPT_BITMAP_WIDTH }: { width?: number } = {},
): TseTaxRegistrationRow[] {
  const sheet = createSheet(width);
  const isDeregistration = data.filingType === "deregistration";
  addHead(sheet, isDeregistration);
  addCompany(sheet, data.company);
  addSystem(sheet, data.system);
  addTse(sheet, data.tse);
  addDates(sheet, data.dates, isDeregistration);
  sheet.rule("-");
  // Written out instead of using `addSection`, since this heading has the small font of the steps
  // below it.
  sheet.add("5. SCHRITT-FUER-SCHRITT IN MEIN ELSTER", { font: "B", bold: true, gap: 4 });
  for (const [index, step] of STEPS.entries()) sheet.add(step, { font: "B", gap: index === STEPS.length - 1 ? 6 : 2 });
  sheet.rule("=");
  // An invalid creation time arrives as an empty string and leaves this line out.
  if (data.generatedAt) sheet.add(`Erstellt am: ${data.generatedAt}`, { font: "B", align: "center", gap: 0 });
  return sheet.rows;
}

/**
 * Uses the default width, so the text breaks at the same places as a bitmap of that width; styles
 * and gaps are lost.
 */
export function buildTseTaxRegistrationText(data: TseTaxRegistrationData): string {
  return buildTseTaxRegistrationRows(data)
    .map(({ text }) => text)
    .join("\n");
}
