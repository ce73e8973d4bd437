import { dropInvisible } from "./columns";

export type Fields = Readonly<Record<string, string>>;

export interface TemplateValues {
  fields: Fields;
  /** Fields of each repetition of `<position>` and `<taxrows>`, laid over the others. */
  blocks?: Readonly<Record<string, readonly Fields[]>>;
  /** Blank ones leave no trace: a line that would hold nothing else is left out with its labels. */
  optional?: readonly string[];
}

/** Text in one style. */
export interface TextRun {
  text: string;
  /** A: 48 characters across the paper. B: the smaller one. */
  font: "A" | "B";
  bold: boolean;
  doubleHeight: boolean;
}

export interface MarkupLine {
  left: TextRun[];
  right: TextRun[];
  align: "left" | "center" | "right";
}

/** The place of the fiscal QR code. */
export const QR_CODE = "qr-code";

const TEMPLATE_PARTS = /<(position|taxrows)>(.*?)<\/\1>|\$(\w+)\$/gi;
/** Characters without a meaning of their own stand for a blank optional value, and before every value that is none. */
const BLANK = "\uE000";
const VALUE = "\uE001";

/** Values are written in a single pass: what looks like a placeholder in a product's name stays text. */
export function fillTemplate(template: string, { fields, blocks = {}, optional = [] }: TemplateValues): string {
  const write = (name: string, value = "") => {
    if (!value.trim() && optional.includes(name)) return BLANK;
    return value && !name.endsWith("_label") ? VALUE + value : value;
  };
  const fill = (text: string, values: Fields) =>
    text.replace(/\$(\w+)\$/g, (_placeholder, name: string) =>
      write(name, Object.hasOwn(values, name) ? values[name] : ""),
    );
  const filled = template
    .replace(/\r?\n/g, "")
    .replace(/<\/?copy>/gi, "")
    .replace(/<discount>.*?<\/discount>/gi, "")
    .replace(TEMPLATE_PARTS, (part, block: string | undefined, inner: string) => {
      const rows = block && blocks[block.toLowerCase()];
      return rows ? rows.map((row) => fill(inner, { ...fields, ...row })).join("") : fill(part, fields);
    });
  return dropInvisible(filled)
    .replace(/(.*?)(<BR>|<TSEQR\/>|$)/gs, leaveOutBlank)
    .replaceAll(VALUE, "");
}

/** A blank value takes its comma along, and the whole line if that holds no other. */
function leaveOutBlank(line: string, content: string, end: string): string {
  if (!content.includes(BLANK)) return line;
  // Tags may reach beyond their line.
  if (!content.includes(VALUE)) return (content.match(/<[^<>]*>/g) ?? []).join("") + end.replace("<BR>", "");
  const rest = content
    .replace(/^((?:<[^<>]*>)*)[\s,]*\uE000[\s,\uE000]*/, "$1")
    .replace(/[\s,\uE000]*\uE000[\s,]*((?:<[^<>]*>)*)$/, "$1")
    .replace(/\uE000,\s*/g, "");
  return rest.replaceAll(BLANK, "") + end;
}

/** Where the next text goes and how it will look. */
interface Pen {
  line: MarkupLine;
  /** Alignment that new lines start with. */
  baseAlign: MarkupLine["align"];
  side: "left" | "right";
  style: Omit<TextRun, "text">;
}

const newLine = (align: MarkupLine["align"]): MarkupLine => ({ left: [], right: [], align });
const hasText = ({ left, right }: MarkupLine) => left.length > 0 || right.length > 0;

function align(pen: Pen, alignment: MarkupLine["align"], isSettled: boolean): void {
  pen.baseAlign = alignment;
  if (!isSettled) pen.line.align = alignment;
}

/** Apart from those that end a line. */
const TAGS: Record<string, ((pen: Pen) => void) | undefined> = {
  C: (pen) => align(pen, "center", false),
  "/C": (pen) => align(pen, "left", hasText(pen.line)),
  L: (pen) => {
    align(pen, "left", false);
    pen.side = "left";
  },
  "/L": (pen) => {
    pen.side = "left";
  },
  R: (pen) => {
    align(pen, "right", pen.line.left.length > 0);
    pen.side = "right";
  },
  "/R": (pen) => {
    align(pen, "left", hasText(pen.line));
    pen.side = "left";
  },
  B: ({ style }) => {
    style.bold = true;
  },
  "/B": ({ style }) => {
    style.bold = false;
  },
  H2: ({ style }) => {
    style.doubleHeight = true;
  },
  "/H2": ({ style }) => {
    style.doubleHeight = false;
  },
  F2: ({ style }) => {
    style.font = "B";
  },
  "/F2": ({ style }) => {
    style.font = "A";
  },
};

/** Reads the tags of a filled template. Whatever is no tag is text. */
export function readMarkup(markup: string): (MarkupLine | typeof QR_CODE)[] {
  const lines: (MarkupLine | typeof QR_CODE)[] = [];
  const pen: Pen = {
    line: newLine("left"),
    baseAlign: "left",
    side: "left",
    style: { font: "A", bold: false, doubleHeight: false },
  };

  function endLine(): void {
    // Empty lines count in normal type only: the default templates close it behind the line break.
    if (hasText(pen.line) || (pen.style.font === "A" && !pen.style.doubleHeight)) lines.push(pen.line);
    pen.line = newLine(pen.baseAlign);
    pen.side = "left";
  }

  function write(text: string): void {
    for (const [index, piece] of text.split(/\r?\n/).entries()) {
      if (index > 0 && hasText(pen.line)) endLine();
      if (piece) pen.line[pen.side].push({ text: piece, ...pen.style });
    }
  }

  // Every second part is a tag's name.
  for (const [index, part] of markup.split(/<(BR|TSEQR\/|\/?(?:[CLRB]|H2|F2))>/).entries()) {
    if (index % 2 === 0) write(part);
    else if (TAGS[part]) TAGS[part](pen);
    else endLine();
    if (part === "TSEQR/" && index % 2) lines.push(QR_CODE);
  }
  if (hasText(pen.line)) endLine();
  return lines;
}
