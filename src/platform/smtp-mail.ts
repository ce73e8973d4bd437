export interface SmtpConfig {
  from: string;
  host: string;
  port: number;
  user: string;
  password: string;
}

export interface EmailAttachment {
  filename: string;
  /** With its charset for texts. */
  mimeType: string;
  content: Uint8Array;
}

export interface EmailMessage {
  smtp: SmtpConfig;
  to: string;
  subject: string;
  text: string;
  html?: string;
  attachments: readonly EmailAttachment[];
}

/** Codes of a failed sending that users can do something about. The messages are the server's own. */
export type MailFailure =
  | "MAIL_SETTINGS"
  | "MAIL_LOGIN"
  | "MAIL_UNENCRYPTED"
  | "MAIL_CERTIFICATE"
  | "MAIL_PORT"
  | "MAIL_UNREACHABLE"
  | "MAIL_ADDRESS"
  | "MAIL_TOO_LARGE";

export interface SmtpMailModule {
  /** Resolves once the server has taken the mail for every receiver. */
  sendMail(message: EmailMessage): Promise<void>;
}
