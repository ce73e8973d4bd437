import { utf8ToBytes } from "../../base/bytes";
import { errorMessage } from "../../base/values";
import { t } from "../../i18n";
import { nativeModule } from "../../platform/platform";
import type { EmailAttachment, MailFailure, SmtpConfig } from "../../platform/smtp-mail";
import { type EmailSettings, getEmailSettings } from "../../storage/settings/email";
import { isBlank } from "../../storage/settings/values";

const FAILURE_TEXTS: Record<MailFailure, string> = {
  MAIL_SETTINGS: "settings",
  MAIL_LOGIN: "login",
  MAIL_UNENCRYPTED: "unencrypted",
  MAIL_CERTIFICATE: "certificate",
  MAIL_PORT: "port",
  MAIL_UNREACHABLE: "unreachable",
  MAIL_ADDRESS: "address",
  MAIL_TOO_LARGE: "tooLarge",
};

export interface Email {
  smtp: SmtpConfig;
  to: string;
  subject: string;
  text?: string;
  html?: string;
  attachments?: readonly EmailAttachment[];
}

export function isSmtpConfigured(settings: EmailSettings = getEmailSettings()): boolean {
  const { emailSender, smtpHost, smtpPort, smtpUser, smtpPassword } = settings;
  return ![emailSender, smtpHost, smtpPort, smtpUser, smtpPassword].some(isBlank);
}

export function isBackupEmailConfigured(settings: EmailSettings = getEmailSettings()): boolean {
  return isSmtpConfigured(settings) && !isBlank(settings.backupEmailReceiver);
}

export function isReconciliationEmailConfigured(settings: EmailSettings = getEmailSettings()): boolean {
  return isSmtpConfigured(settings) && !isBlank(settings.reconciliationEmailReceiver);
}

/** Blanks around a password may belong to it. */
export function smtpConfigFromSettings(settings: EmailSettings = getEmailSettings()): SmtpConfig {
  return {
    from: settings.emailSender.trim(),
    host: settings.smtpHost.trim(),
    port: Number(settings.smtpPort.trim() || "587"),
    user: settings.smtpUser.trim(),
    password: settings.smtpPassword,
  };
}

export async function sendEmail({ text = "", html, attachments = [], ...mail }: Email): Promise<void> {
  const module = nativeModule("SmtpMail");
  if (!module) throw new Error(t("email.sendUnavailable"));
  try {
    await module.sendMail({ ...mail, text, ...(html && { html }), attachments });
  } catch (error) {
    const problem = FAILURE_TEXTS[(error as { code?: MailFailure }).code!];
    if (!problem) throw error;
    // What the server said is for whoever helps.
    throw new Error(`${t(`email.failures.${problem}`)} (${errorMessage(error)})`, { cause: error });
  }
}

export function textAttachment(filename: string, text: string, type = "text/plain"): EmailAttachment {
  return { filename, mimeType: `${type};charset=utf-8`, content: utf8ToBytes(text) };
}
