import { databaseLocked as lockedDe } from "./i18n/catalogs/de/databaseLocked";
import { databaseLocked as lockedEn } from "./i18n/catalogs/en/databaseLocked";

/**
 * Plain pages for when the app can't run: they need neither the component kit nor the database, where the chosen
 * language lies.
 */
const TEXTS = {
  de: {
    locked: lockedDe,
    failedTitle: "Kolvani konnte nicht starten",
    stoppedTitle: "Kolvani ist auf einen Fehler gestoßen",
    lostTitle: "Die Verbindung zu Kolvani ist abgebrochen",
    lostMessage: "Das Programm hinter dieser Seite wurde beendet. Bitte Kolvani neu starten.",
    retry: "Erneut versuchen",
  },
  en: {
    locked: lockedEn,
    failedTitle: "Kolvani could not start",
    stoppedTitle: "Kolvani has run into an error",
    lostTitle: "The connection to Kolvani was lost",
    lostMessage: "The program behind this page has ended. Please start Kolvani again.",
    retry: "Try again",
  },
};

const texts = navigator.language.startsWith("en") ? TEXTS.en : TEXTS.de;

interface Notice {
  badge?: string;
  title: string;
  paragraphs: string[];
  buttons: string[];
}

function element(tag: string, text: string, className = ""): HTMLElement {
  return Object.assign(document.createElement(tag), { textContent: text, className });
}

function show({ badge, title, paragraphs, buttons }: Notice): void {
  const notice = element("main", "", "notice");
  notice.setAttribute("role", "alert");
  if (badge) notice.append(element("span", badge, "notice-badge"));
  notice.append(element("h1", title), ...paragraphs.map((paragraph) => element("p", paragraph)));
  for (const label of buttons) {
    const button = element("button", label);
    button.onclick = () => location.reload();
    notice.append(button);
  }
  document.body.replaceChildren(notice);
}

export function showLockedNotice(): void {
  const { badge, title, message, description, reloadButton, retryButton } = texts.locked;
  show({ badge, title, paragraphs: [message, description], buttons: [retryButton, reloadButton] });
}

export function showFailureNotice(error: unknown, hasStarted = false): void {
  const cause = (error as Error | undefined)?.message || String(error);
  show({ title: hasStarted ? texts.stoppedTitle : texts.failedTitle, paragraphs: [cause], buttons: [texts.retry] });
}

export function showLostNotice(): void {
  show({ title: texts.lostTitle, paragraphs: [texts.lostMessage], buttons: [texts.retry] });
}
