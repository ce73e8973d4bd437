/**
 * German texts for the SMTP settings, the mails that carry backups and daily closings, and the
 * reasons why sending fails. Subject and body texts are templates: {{byteLength}} counts bytes
 * while {{megabytes}} is in MB, so the two values can't be swapped. The nested failures group
 * holds one text per cause, reached by a path such as email.failures.login. databaseTooLarge sends
 * the user to a settings section by its visible name, so it must change along with
 * settings.sections.importExport. The line breaks in gmailHelpStep3Body put each setting on its
 * own line.
 */
export const email = {
  title: "E-Mail",
  description: "SMTP-Versand von Datensicherungen und Berichten.",
  emailSender: "Absender",
  smtpHost: "SMTP-Host",
  smtpPort: "SMTP-Port",
  smtpUser: "SMTP-Benutzer",
  smtpPassword: "SMTP-Passwort",
  backupEmailReceiver: "Empfänger der Datensicherung",
  reconciliationEmailReceiver: "Empfänger des Tagesabschlusses",
  testBackupButton: "Test-Datensicherung senden",
  testReconciliationButton: "Letzten Tagesabschluss als Test senden",
  noReconciliationYet: "Noch kein Tagesabschluss vorhanden",
  reconciliationSubject: "Kassenabschluss #{{id}}",
  reconciliationBody: "Anbei der Tagesabschluss #{{id}} vom {{createdAt}} als PNG, CSV und TXT.",
  reconciliationSendFailed: "Tagesabschluss konnte nicht per E-Mail gesendet werden",
  reconciliationSent: "Tagesabschluss per E-Mail gesendet",
  reconciliationNotConfigured: "SMTP und Empfänger des Tagesabschlusses in den E-Mail-Einstellungen eintragen",
  backupSubject: "Kolvani Datenbanksicherung",
  backupBody:
    "Anbei die Datenbanksicherung {{fileName}} ({{byteLength}} Bytes), erstellt am {{createdAt}}. Produkt- und Bilddaten sind nicht enthalten.",
  backupNotConfigured: "SMTP und Empfänger der Datensicherung in den E-Mail-Einstellungen eintragen",
  databaseTooLarge:
    "Die Datenbanksicherung {{fileName}} ist mit {{megabytes}} MB zu groß für eine E-Mail und liegt nicht bei. Sichern Sie die Datenbank stattdessen unter Einstellungen → Import / Export.",
  archiveLeftOut: "Das TSE-Archiv ist zu groß für eine E-Mail und liegt nicht bei:",
  failures: {
    settings: "Absender, SMTP-Host, Port oder Empfänger ist nicht richtig eingetragen.",
    login:
      "Der Mailserver lehnt die Anmeldung ab. Prüfen Sie Benutzer und Passwort. Viele Anbieter verlangen ein App-Passwort, oder SMTP muss im Mailkonto erst eingeschaltet werden.",
    unencrypted: "Der Mailserver bietet keine Verschlüsselung an. Deshalb wurde nichts gesendet.",
    certificate: "Das Zertifikat des Mailservers ist nicht vertrauenswürdig. Prüfen Sie den SMTP-Host.",
    port: "Der Port passt nicht zu diesem Mailserver. Üblich sind 587 und 465.",
    unreachable: "Der Mailserver ist nicht erreichbar. Prüfen Sie SMTP-Host, Port und Internetverbindung.",
    address: "Der Mailserver nimmt eine der Adressen nicht an.",
    tooLarge: "Die E-Mail ist dem Mailserver zu groß.",
  },
  sendUnavailable: "E-Mail-Versand ist auf diesem Gerät nicht verfügbar",
  portError: "Gültigen Port eingeben (1–65535)",
  saveFailed: "E-Mail-Einstellungen konnten nicht gespeichert werden",
  gmailHelpA11y: "Hilfe zur Einrichtung von Gmail",
  gmailHelpTitle: "Gmail über SMTP verwenden",
  gmailHelpIntro:
    "Gmail akzeptiert für SMTP nicht Ihr normales Kontopasswort. Legen Sie ein App-Passwort an und tragen Sie es hier ein.",
  gmailHelpStep1Title: "1. Bestätigung in zwei Schritten aktivieren",
  gmailHelpStep1Body:
    "Google-Konto → Sicherheit öffnen und die Bestätigung in zwei Schritten aktivieren. Ohne sie zeigt Google keine App-Passwörter an.",
  gmailHelpStep2Title: "2. App-Passwort anlegen",
  gmailHelpStep2Body:
    "https://myaccount.google.com/apppasswords öffnen, ein App-Passwort anlegen und das 16-stellige Passwort kopieren.",
  gmailHelpStep3Title: "3. Diese Einstellungen eintragen",
  gmailHelpStep3Body:
    "Absender: Ihre Gmail-Adresse\nSMTP-Host: smtp.gmail.com\nSMTP-Port: 587\nSMTP-Benutzer: Ihre Gmail-Adresse\nSMTP-Passwort: das App-Passwort (nicht Ihr Google-Passwort)",
};
