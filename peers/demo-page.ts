import { escapeHtml } from "../src/base/escape-html";
import { germanCatalog } from "../src/i18n/catalogs";
import { startPeer } from "./peer";

const PATH = "/-/";

type Section = "email" | "importExport" | "printer" | "sumup" | "sync" | "tse";

interface SectionAccess<Name extends Section> {
  section: Name;
  /** For sections that ask for several things. */
  part?: string;
  note?: string;
  /** By the names of the fields in the section's catalog. */
  entries: { [Field in keyof (typeof germanCatalog)[Name]]?: string };
  /** Where to see what the service has got. */
  view?: { label: string; url: string };
}

/** What a section of the till's settings asks for. */
export type DemoAccess = { [Name in Section]: SectionAccess<Name> }[Section];

const STYLE = `
  :root { color-scheme: light dark; font: 16px/1.4 system-ui, sans-serif }
  body { max-width: 640px; margin: 0 auto; padding: 16px }
  h2 { margin: 32px 0 4px }
  p { margin: 4px 0 }
  label { display: block; margin-top: 10px; font-size: 14px }
  div { display: flex; gap: 8px }
  input, textarea { flex: 1; min-width: 0; font: 15px monospace; padding: 6px }
  textarea { height: 3lh; resize: vertical }`;

const SCRIPT = `
  for (const button of document.querySelectorAll("button")) button.onclick = async () => {
    await navigator.clipboard.writeText(button.previousElementSibling.value);
    button.textContent = "Kopiert";
  };`;

function drawEntry(id: string, label: string, value: string): string {
  const field = value.includes("\n")
    ? `<textarea id="${id}" readonly>\n${escapeHtml(value)}</textarea>`
    : `<input id="${id}" readonly value="${escapeHtml(value)}">`;
  return `<label for="${id}">${escapeHtml(label)}</label><div>${field}<button>Kopieren</button></div>`;
}

function drawAccess({ section, part, note, entries, view }: DemoAccess): string {
  // The catalog has them in the order of the form.
  const values = new Map(Object.entries<string>(entries));
  const fields = Object.entries<unknown>(germanCatalog[section]).filter(([name]) => values.has(name));
  const title = [germanCatalog.settings.sections[section], part].filter(Boolean).join(": ");
  return [
    `<h2>${escapeHtml(title)}</h2>`,
    note && `<p>${escapeHtml(note)}</p>`,
    view && `<p><a href="${view.url}">${escapeHtml(view.label)}</a></p>`,
    ...fields.map(([name, label]) => drawEntry(`${section}-${name}`, String(label), values.get(name)!)),
  ]
    .filter(Boolean)
    .join("\n");
}

/** Shows whoever sets up a till by hand what to type; read anew at each look, since some codes work only once. */
export async function startDemoPage(port: number, readAccess: () => DemoAccess[]): Promise<string> {
  const { url } = await startPeer({
    name: "demo's page",
    port,
    answer: () => ({ status: 404 }),
    answerControl: ({ path }) =>
      path === PATH
        ? {
            headers: { "Content-Type": "text/html; charset=utf-8", "Cache-Control": "no-store" },
            body: `<!doctype html>
<html lang="de">
<meta name="viewport" content="width=device-width">
<title>Simulierte Dienste der Demo</title>
<style>${STYLE}</style>
<h1>Simulierte Dienste der Demo</h1>
<p>Die Kasse der Demo ist schon mit ihnen verbunden. Um die Einrichtung selbst auszuprobieren, setzen Sie in den
Einstellungen unter „Import / Export“ die Datenbank zurück und tragen dort ein, was hier steht. Mit der Cloud-TSE verbindet sich die Kasse der Demo von selbst, bis man sie trennt.</p>
${readAccess().map(drawAccess).join("\n")}
<script>${SCRIPT}</script>
</html>`,
          }
        : undefined,
  });
  return url + PATH;
}
