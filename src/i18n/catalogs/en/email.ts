/**
 * English texts for the SMTP settings, the mails with backups and reconciliations, and the reasons
 * why sending fails. Tokens in double braces mark where values go, and their names must match
 * those in the German texts: a reconciliation mail takes {{id}} in its subject, but {{id}} and
 * {{createdAt}} in its body. The failures group separates causes by what the user can do about
 * them, for example correcting the port or creating an app password. The Gmail help comes in pairs
 * of title and body, numbered in the titles, so a new step means renumbering the later ones.
 */
export const email = {
  title: "Email",
  description: "SMTP delivery for backups and reports.",
  emailSender: "Email sender",
  smtpHost: "SMTP host",
  smtpPort: "SMTP port",
  smtpUser: "SMTP user",
  smtpPassword: "SMTP password",
  backupEmailReceiver: "Backup email receiver",
  reconciliationEmailReceiver: "Reconciliation email receiver",
  testBackupButton: "Send test backup email",
  testReconciliationButton: "Test last reconciliation email",
  noReconciliationYet: "No reconciliation available yet",
  reconciliationSubject: "Reconciliation #{{id}}",
  reconciliationBody: "Attached is reconciliation #{{id}} from {{createdAt}} as PNG, CSV, and TXT.",
  reconciliationSendFailed: "Could not email reconciliation report",
  reconciliationSent: "Reconciliation report emailed",
  reconciliationNotConfigured: "Configure SMTP and the reconciliation email receiver in Email settings",
  backupSubject: "Kolvani database backup",
  backupBody:
    "Attached is database backup {{fileName}} ({{byteLength}} bytes), created at {{createdAt}}. Product and image data are excluded.",
  backupNotConfigured: "Configure SMTP and the backup email receiver in Email settings",
  databaseTooLarge:
    "The database backup {{fileName}} has {{megabytes}} MB, which is too large for an email, and is not attached. Export the database under Settings → Import / Export instead.",
  archiveLeftOut: "The TSE archive is too large for an email and is not attached:",
  failures: {
    settings: "Sender, SMTP host, port or receiver is not entered correctly.",
    login:
      "The mail server refuses the login. Check user and password. Many providers ask for an app password, or SMTP must first be switched on in the mail account.",
    unencrypted: "The mail server offers no encryption. That is why nothing was sent.",
    certificate: "The mail server's certificate is not trusted. Check the SMTP host.",
    port: "The port doesn't match this mail server. Usual ones are 587 and 465.",
    unreachable: "The mail server can't be reached. Check SMTP host, port and internet connection.",
    address: "The mail server doesn't accept one of the addresses.",
    tooLarge: "The email is too large for the mail server.",
  },
  sendUnavailable: "Email delivery is not available on this device",
  portError: "Enter a valid port (1–65535)",
  saveFailed: "Failed to save email settings",
  gmailHelpA11y: "Gmail setup help",
  gmailHelpTitle: "Using Gmail SMTP",
  gmailHelpIntro:
    "Gmail does not accept your normal account password for SMTP. Create an App Password and use it here.",
  gmailHelpStep1Title: "1. Turn on 2-Step Verification",
  gmailHelpStep1Body:
    "Open Google Account → Security and enable 2-Step Verification. Without it, Google will not show App passwords.",
  gmailHelpStep2Title: "2. Create an App Password",
  gmailHelpStep2Body:
    "Open https://myaccount.google.com/apppasswords, create an App Password, and copy the 16-character password.",
  gmailHelpStep3Title: "3. Fill in these settings",
  gmailHelpStep3Body:
    "Email sender: your Gmail address\nSMTP host: smtp.gmail.com\nSMTP port: 587\nSMTP user: your Gmail address\nSMTP password: the App Password (not your Google password)",
};
