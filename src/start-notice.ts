/*
 * Replaces the whole page with a plain notice when the till can't start, can't go on or was opened
 * in the wrong way. The exported functions choose title, paragraphs and buttons, and all of them
 * end in show, which builds the elements by hand. showFailureNotice sorts an error first: trouble
 * with the database gets its own notice, which may lead on to confirmNewDatabase and from there to
 * a new start with an empty till. The platform is asked only on that database path.
 */
import { databaseLocked as lockedDe } from "./i18n/catalogs/de/databaseLocked";
import { databaseLocked as lockedEn } from "./i18n/catalogs/en/databaseLocked";
import { getPlatform } from "./platform/platform";
import { type DatabaseTrouble, findDatabaseTrouble } from "./storage/database-trouble";
import { DB_NAME } from "./storage/schema-layout";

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
    lostMessage:
      "Das Programm hinter dieser Seite wurde beendet. Bitte schließen Sie dieses Fenster und starten Sie Kolvani neu.",
    storageTitle: "Kolvani braucht den Speicher dieses Browsers",
    storageMessage:
      "Dort liegt die Datenbank der Kasse, und der Browser verweigert ihn. Bitte erlauben Sie dieser Website in den Einstellungen des Browsers, Cookies und andere Daten zu speichern.",
    addressTitle: "Diese Adresse öffnet die Kasse nicht",
    addressMessage: (address: string) =>
      `Bitte öffnen Sie die ganze Adresse, die beim Start von Kolvani angezeigt wurde. Sie beginnt mit ${address} und ist nach jedem Start eine andere.`,
    retry: "Erneut versuchen",
    database: {
      corrupt: {
        title: "Die Datenbank der Kasse ist beschädigt",
        advice:
          "Wenn Sie eine Datensicherung haben, legen Sie sie an die Stelle der Datei. Sonst können Sie mit einer leeren Kasse weiter verkaufen; die beschädigte Datei bleibt dabei erhalten und lässt sich vielleicht noch retten.",
      },
      missing: {
        title: "Die Datenbank der Kasse fehlt",
        advice:
          "In diesem Ordner lag bisher die Datenbank mit allen Belegen. Wurde sie verschoben, legen Sie sie zurück. Haben Sie nur eine Datensicherung, legen Sie diese unter dem alten Namen in den Ordner.",
      },
      readOnly: {
        title: "Die Datenbank der Kasse ist schreibgeschützt",
        advice:
          "Kolvani darf die Datei nicht lesen oder nicht ändern. Geben Sie dem angemeldeten Benutzer das Recht dazu, für den Ordner und die Dateien darin.",
      },
      newer: {
        title: "Die Datenbank stammt von einer neueren Version",
        advice: "Aktualisieren Sie Kolvani auf diesem Gerät. An den Daten wurde nichts geändert.",
      },
      full: {
        title: "Der Speicherplatz ist voll",
        advice: "Geben Sie auf diesem Gerät Speicherplatz frei. Vorher kann Kolvani keine Belege speichern.",
      },
    },
    databasePlace: (folder: string) => `Ordner: ${folder}, Datei: ${DB_NAME}`,
    databaseInBrowser: "Die Datenbank liegt im Speicher dieses Browsers.",
    beginAnew: "Mit leerer Kasse beginnen",
    asideFirst: "Eine vorhandene Datei wird nicht gelöscht, sondern nur umbenannt.",
    setUpAgain:
      "Danach richten Sie die TSE und die übrigen Einstellungen neu ein. Ändern Sie auch den Präfix der Belegnummern, denn diese beginnen wieder bei 1.",
    confirm: "Ja, mit leerer Kasse beginnen",
    back: "Zurück",
    anewTitle: "Die leere Kasse ist bereit",
    asideAt: (place: string) => `Die alte Datei heißt jetzt ${place}. Bewahren Sie sie auf: Sie enthält Ihre Belege.`,
    start: "Kasse öffnen",
  },
  en: {
    locked: lockedEn,
    failedTitle: "Kolvani could not start",
    stoppedTitle: "Kolvani has run into an error",
    lostTitle: "The connection to Kolvani was lost",
    lostMessage: "The program behind this page has ended. Please close this window and start Kolvani again.",
    storageTitle: "Kolvani needs this browser's storage",
    storageMessage:
      "The till's database lies there, and the browser refuses it. Please allow this website in the browser's settings to store cookies and other data.",
    addressTitle: "This address does not open the till",
    addressMessage: (address: string) =>
      `Please open the whole address that was shown when Kolvani started. It begins with ${address} and is another one after each start.`,
    retry: "Try again",
    database: {
      corrupt: {
        title: "The till's database is damaged",
        advice:
          "If you have a backup, put it in the place of the file. Otherwise you can sell on with an empty till; the damaged file is kept and can perhaps be rescued.",
      },
      missing: {
        title: "The till's database is missing",
        advice:
          "The database with all receipts used to be in this folder. If it was moved, put it back. If you only have a backup, put that into the folder under the old name.",
      },
      readOnly: {
        title: "The till's database is write-protected",
        advice:
          "Kolvani may not read or not change the file. Give the user who is logged in the right to do so, for the folder and the files in it.",
      },
      newer: {
        title: "The database comes from a newer version",
        advice: "Update Kolvani on this device. The data were not changed.",
      },
      full: {
        title: "The disk is full",
        advice: "Free some space on this device. Until then, Kolvani can't store receipts.",
      },
    },
    databasePlace: (folder: string) => `Folder: ${folder}, file: ${DB_NAME}`,
    databaseInBrowser: "The database is in this browser's storage.",
    beginAnew: "Begin with an empty till",
    asideFirst: "A file that is there is only renamed, not deleted.",
    setUpAgain:
      "Afterwards, set up the TSE and the other settings again. Also change the prefix of the receipt numbers, since they begin at 1 again.",
    confirm: "Yes, begin with an empty till",
    back: "Back",
    anewTitle: "The empty till is ready",
    asideAt: (place: string) => `The old file is now called ${place}. Keep it: it holds your receipts.`,
    start: "Open the till",
  },
};

/**
 * Chosen once, when the module loads, from the browser's language: "en-GB" gives English, while
 * "de-AT" and also "fr-FR" give German.
 */
const texts = navigator.language.startsWith("en") ? TEXTS.en : TEXTS.de;

interface Notice {
  badge?: string;
  title: string;
  /**
   * One p element each, in this order.
   */
  paragraphs: string[];
  /** Without an action, a button starts the till again. */
  buttons: (string | [label: string, onPress: () => void])[];
}

/**
 * The text is set as textContent, so characters such as < in an error message appear as they are
 * and aren't read as markup.
 */
function element(tag: string, text: string, className = ""): HTMLElement {
  return Object.assign(document.createElement(tag), { textContent: text, className });
}

/**
 * The alert role has screen readers announce the notice, which appears without any action of the
 * user.
 */
function show({ badge, title, paragraphs, buttons }: Notice): void {
  const notice = element("main", "", "notice");
  notice.setAttribute("role", "alert");
  if (badge) notice.append(element("span", badge, "notice-badge"));
  notice.append(element("h1", title), ...paragraphs.map((paragraph) => element("p", paragraph)));
  for (const entry of buttons) {
    // A bare label such as texts.retry gets a reload of the page as its action; a pair brings its
    // own, as the button for an empty till does.
    const [label, onPress] = typeof entry === "string" ? [entry, () => location.reload()] : entry;
    const button = element("button", label);
    button.onclick = onPress;
    notice.append(button);
  }
  // Everything in the body goes, the app's own elements and an earlier notice alike, so one notice
  // can follow another without clearing up.
  document.body.replaceChildren(notice);
}

/**
 * Both buttons are bare labels, so either one loads the page again.
 */
export function showLockedNotice(): void {
  const { badge, title, message, description, reloadButton, retryButton } = texts.locked;
  show({ badge, title, paragraphs: [message, description], buttons: [retryButton, reloadButton] });
}

/**
 * hasStarted tells a failure during the start from one in a running till. It changes the title and
 * rules out the storage notice, but has no influence on database trouble, which is looked for
 * first.
 */
export function showFailureNotice(error: unknown, hasStarted = false): void {
  // Anything can be thrown, so this copes with more than errors: the string "x" gives "x",
  // undefined gives "undefined", and an Error without a message gives its name, "Error".
  const cause = (error as Error | undefined)?.message || String(error);
  const trouble = findDatabaseTrouble(error);
  if (trouble) {
    showDatabaseNotice(trouble, cause);
    return;
  }
  // Browsers throw a SecurityError when they refuse a page its storage. Once the till has started,
  // an error of that name gets the general notice instead.
  if (!hasStarted && (error as Error | undefined)?.name === "SecurityError") {
    show({ title: texts.storageTitle, paragraphs: [texts.storageMessage, `(${cause})`], buttons: [texts.retry] });
    return;
  }
  show({ title: hasStarted ? texts.stoppedTitle : texts.failedTitle, paragraphs: [cause], buttons: [texts.retry] });
}

/** Without a retry: the next start has another address, and at this one another user of the PC may answer. */
export function showLostNotice(): void {
  show({ title: texts.lostTitle, paragraphs: [texts.lostMessage], buttons: [] });
}

export function showAddressNotice(): void {
  const { addressTitle, addressMessage, retry } = texts;
  // Shows only how the address begins, up to the parameter's name; the value after it has to come
  // from the address shown at the start.
  show({ title: addressTitle, paragraphs: [addressMessage(`${location.origin}/?login=`)], buttons: [retry] });
}

/**
 * The cause goes in parentheses below the advice and the place, so whoever helps can read the
 * original message. It is passed on to the confirmation as well, which needs it for the way back.
 */
function showDatabaseNotice(trouble: DatabaseTrouble, cause: string): void {
  const { title, advice } = texts.database[trouble];
  // Hides the global location within this function: here it is the folder of the database. Without
  // a folder the database lies in the browser's storage, and the text says so.
  const { location } = getPlatform().sqlite;
  const place = location ? texts.databasePlace(location) : texts.databaseInBrowser;
  // An empty till is offered only where the file is damaged or gone. For the other kinds of
  // trouble the advice is to fix the cause and keep the database, so a retry is the one button.
  const canBeginAnew = trouble === "corrupt" || trouble === "missing";
  show({
    title,
    paragraphs: [advice, place, `(${cause})`],
    buttons: canBeginAnew ? [texts.retry, [texts.beginAnew, () => confirmNewDatabase(trouble, cause)]] : [texts.retry],
  });
}

/**
 * Nothing is touched until the confirm button is pressed.
 */
function confirmNewDatabase(trouble: DatabaseTrouble, cause: string): void {
  const beginAnew = async () => {
    try {
      // The old file is moved out of the way under another name, and the place that comes back is
      // shown so that the user can find the receipts again.
      const place = await getPlatform().sqlite.setFileAside(DB_NAME);
      // The start button is a bare label, so it reloads the page, and the till makes a fresh start
      // from there.
      show({ title: texts.anewTitle, paragraphs: [texts.asideAt(place), texts.setUpAgain], buttons: [texts.start] });
    } catch (error) {
      // The new error is sorted from the beginning: if it is database trouble again, the user gets
      // that notice with its own buttons, otherwise the general one.
      showFailureNotice(error);
    }
  };
  // Going back draws the database notice anew from trouble and cause, since show has removed the
  // earlier one from the page.
  show({
    title: texts.beginAnew,
    paragraphs: [texts.asideFirst, texts.setUpAgain],
    buttons: [
      [texts.confirm, beginAnew],
      [texts.back, () => showDatabaseNotice(trouble, cause)],
    ],
  });
}
