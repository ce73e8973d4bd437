/**
 * German texts for connecting to the sync server, pairing with it and explaining why either fails.
 * The six-digit length of the code is written into several texts, which must change together. In
 * companyUuidMismatch, {{actual}} is the UUID of the server's database and {{expected}} that of
 * this till; swapping them would point the user to the wrong side. pairAgain quotes the visible
 * names of the settings page and its sync section. unreachable and foreignAnswer promise that the
 * till tries again by itself, so they suit only failures that are followed by a retry.
 */
export const sync = {
  title: "Sync-Server",
  descriptionPaired: "Mit dem Sync-Server gekoppelt. Zum Ändern der Verbindungseinstellungen die Kopplung aufheben.",
  descriptionUnpaired:
    "Host, Port und bei Bedarf das Serverzertifikat. Einstellungen auch unvollständig speichern oder mit einem 6-stelligen Code koppeln, um das Auth-Token zu erhalten; danach werden Kategorien und Produkte im Hintergrund geladen.",
  host: "Host / IP",
  port: "Port",
  portError: "Gültigen Port eingeben (1–65535)",
  pairingCode: "Kopplungscode",
  pairingCodeFull: "Kopplungscode (6 Ziffern)",
  pairingCodeSupport: "6-stelliger Code vom Sync-Server (nicht Ihr Anmeldepasswort)",
  pairingCodeError: "Kopplungscode mit 6 Ziffern eingeben",
  certificate: "Serverzertifikat",
  certificateFull: "Serverzertifikat (PEM, optional)",
  certificateStored: "{{firstLine}} (gespeichert)",
  certificateSystemCa: "System-CA",
  certificateSupport:
    "Statt die PEM-Daten hier einzufügen, können Sie sie auf einem Windows-PC installieren: PEM-Daten der Zertifizierungsstelle des Sync-Servers als „.crt“-Datei speichern und doppelklicken → „Zertifikat installieren…“ → Speicherort „Lokaler Computer“ (Administratorrechte nötig) → „Alle Zertifikate in folgendem Speicher speichern“ → „Vertrauenswürdige Stammzertifizierungsstellen“ → „Fertig stellen“ und die Sicherheitswarnung bestätigen.",
  certificateError:
    "Das Zertifikat ist unvollständig. Bitte alles kopieren, von „-----BEGIN CERTIFICATE-----“ bis „-----END CERTIFICATE-----“.",
  authToken: "Auth-Token",
  paired: "Gekoppelt",
  unpairHint: "Zum Ändern der Verbindungseinstellungen die Kopplung aufheben",
  unpair: "Kopplung aufheben",
  pair: "Koppeln",
  pairDialogTitle: "Mit Sync-Server koppeln",
  pairDialogDescription: "Geben Sie den 6-stelligen Kopplungscode des Sync-Servers ein, um das Auth-Token zu erhalten.",
  saved: "Sync-Einstellungen gespeichert",
  saveFailed: "Sync-Einstellungen konnten nicht gespeichert werden",
  saveAndPair: "Speichern & koppeln",
  unpairFailed: "Kopplung konnte nicht aufgehoben werden",
  pairingFailed: "Kopplung fehlgeschlagen",
  hostRequired: "Host des Sync-Servers ist erforderlich.",
  portRequired: "Port des Sync-Servers ist erforderlich.",
  pinMustBe6Digits: "Der Kopplungscode muss aus genau 6 Ziffern bestehen.",
  certificateMustBePem: "Falls angegeben, muss das Sync-Zertifikat ein PEM-Block sein (BEGIN/END CERTIFICATE).",
  couldNotReach:
    "https://{{host}}:{{port}} nicht erreichbar (Host, Port, Zertifikat prüfen und sicherstellen, dass der Sync-Server läuft).",
  certificateRefused:
    "Die Kasse erkennt das Zertifikat von {{host}} nicht an. Bitte das Zertifikat dieses Sync-Servers einfügen und prüfen, ob das Datum der Kasse stimmt.",
  pairingFailedHttp: "Kopplung fehlgeschlagen (HTTP {{status}}).",
  pairingResponseMissingToken: "Die Antwort auf die Kopplung enthielt kein authToken.",
  pinWrongOrExpired:
    "Der Kopplungscode ist falsch oder abgelaufen. Erzeugen Sie am Sync-Server einen neuen 6-stelligen Code und versuchen Sie es erneut.",
  noMatchingPin:
    "Kein passender Kopplungscode gefunden. Erzeugen Sie am Sync-Server einen neuen 6-stelligen Code und versuchen Sie es erneut.",
  pairAgain: "Der Sync-Server kennt diese Kasse nicht mehr. Bitte neu koppeln: Einstellungen, „Synchronisation“.",
  unreachable:
    "Der Sync-Server ist gerade nicht erreichbar. Verkaufen geht weiter, und die Kasse versucht es von selbst erneut.",
  foreignAnswer:
    "Die Antwort kommt nicht vom Sync-Server, sondern wohl von einem Router, Proxy oder einer Anmeldeseite im Netz. Bitte prüfen, ob die Kasse ungehindert ins Netz kommt und Host und Port stimmen. Die Kasse versucht es von selbst erneut.",
  companyUuidMismatch:
    "Synchronisation blockiert: Server-Datenbank-UUID ({{actual}}) stimmt nicht mit dieser Kassen-Datenbank ({{expected}}) überein. Zum Synchronisieren einer anderen Datenbank „Leeren“ ausführen oder die Datenbank in den Einstellungen zurücksetzen.",
};
