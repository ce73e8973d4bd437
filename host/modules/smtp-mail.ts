/*
 * Sends one mail over SMTP and turns what goes wrong into a small set of failure codes. sendMail
 * first checks the message, then builds a transport that demands TLS, and hands it the mail
 * together with a signal from limitAnswers. That signal aborts the sending when the server takes
 * too long over an answer; its timer is driven by the library's transaction log. Errors from the
 * transport are matched against FAILURES, and timer and transport are ended in either case.
 */
import { createTransport } from "nodemailer";
import parseAddresses from "nodemailer/lib/addressparser";
import { getDeployment } from "../../src/platform/deployment";
import type { EmailMessage, MailFailure, SmtpConfig, SmtpMailModule } from "../../src/platform/smtp-mail";
import { createTrust, findServerAddress } from "./https";

const IMPLICIT_TLS_PORT = 465;
const CONNECT_TIMEOUT_MS = 15_000;
const SILENCE_TIMEOUT_MS = 60_000;
/** From the end of a command or of the mail to the server's complete answer. */
const ANSWER_TIMEOUT_MS = 60_000;
const EXCHANGES = ["client", "server", "message"];
/** "Send the mail": that takes as long as the line needs. */
const GO_AHEAD = "354";

interface MailError extends Error {
  code?: string;
  responseCode?: number;
  command?: string;
}

/**
 * The first row that fits wins, so the order counts. A reply 552 with the code EENVELOPE is a mail
 * too large and not a wrong address, and a certificate error that arrives as ESOCKET is told by
 * its text before the last row would call it unreachable.
 */
const FAILURES: readonly [failure: MailFailure, applies: (error: MailError) => boolean][] = [
  ["MAIL_LOGIN", ({ code }) => code === "EAUTH"],
  ["MAIL_TOO_LARGE", ({ responseCode, message }) => responseCode === 552 || /message size/i.test(message)],
  ["MAIL_ADDRESS", ({ code }) => code === "EENVELOPE"],
  ["MAIL_PORT", ({ message }) => /wrong version number|greeting never received/i.test(message)],
  ["MAIL_CERTIFICATE", ({ message }) => /certificate|altname/i.test(message)],
  ["MAIL_UNENCRYPTED", ({ code }) => code === "ETLS"],
  ["MAIL_UNREACHABLE", ({ code }) => ["ESOCKET", "EDNS", "ECONNECTION", "ETIMEDOUT"].includes(code ?? "")],
];

export const smtpMail = {
  async sendMail(message) {
    checkMessage(message);
    const { smtp, attachments, ...mail } = message;
    const answers = limitAnswers();
    const transport = createTransport({ ...toOptions(smtp), transactionLog: true, logger: answers.logger });
    try {
      // The attachments are views on the caller's memory, not copies. Offset and length are needed
      // because the bytes may be a part of a larger buffer.
      const { rejected } = await transport.sendMail({
        ...mail,
        signal: answers.signal,
        from: smtp.from,
        attachments: attachments.map(({ filename, mimeType, content }) => ({
          filename,
          contentType: mimeType,
          content: Buffer.from(content.buffer, content.byteOffset, content.length),
        })),
      });
      // The library resolves as soon as one receiver is accepted, so a partial refusal shows only
      // here. The accepted receivers have been served by then, and a second attempt would reach
      // them twice.
      if (rejected.length > 0) throw fail("MAIL_ADDRESS", `Refused by the server: ${rejected.map(String).join(", ")}`);
    } catch (thrown) {
      // After an abort, the signal's reason is the failure made by expire, whatever the library
      // throws. It fits no row of FAILURES and goes on unchanged, with its code MAIL_UNREACHABLE.
      const error = answers.signal.aborted ? answers.signal.reason : thrown;
      const failure = FAILURES.find(([, applies]) => applies(error as MailError))?.[0];
      throw failure ? fail(failure, (error as Error).message) : error;
    } finally {
      // The server's last answer has started the timer once more; it would stay pending for up to
      // a minute.
      answers.stop();
      transport.close();
    }
  },
} satisfies SmtpMailModule;

/** The library's own limit is renewed by each byte. Its log tells of every command and answer. */
function limitAnswers() {
  const controller = new AbortController();
  let timer: NodeJS.Timeout | undefined;
  const expire = () => controller.abort(fail("MAIL_UNREACHABLE", "The server did not complete its answer in time"));
  return {
    signal: controller.signal,
    stop: () => clearTimeout(timer),
    logger: {
      info({ tnx }: { tnx?: string }, text: string) {
        if (!EXCHANGES.includes(tnx ?? "")) return;
        clearTimeout(timer);
        // A logged command, answer or end of the mail starts a fresh 60 seconds. After a server
        // line that begins with 354 the timer stays off, until the log reports the message as
        // written and the wait for the final answer begins.
        if (tnx !== "server" || !text.startsWith(GO_AHEAD)) timer = setTimeout(expire, ANSWER_TIMEOUT_MS);
      },
    },
  };
}

const fail = (code: MailFailure, message: string) => Object.assign(new Error(message), { code });

/** The library would read a line break as one more receiver, and take another port for one that it can't read. */
function checkMessage({ smtp, to, subject }: EmailMessage): void {
  if ([smtp.from, to, subject].some((text) => /[\r\n]/.test(text))) {
    throw fail("MAIL_SETTINGS", "Addresses and subject must not hold line breaks");
  }
  if ([smtp.from, smtp.host, to].some((text) => !text.trim())) {
    throw fail("MAIL_SETTINGS", "Sender, server and receiver are needed");
  }
  // The library would leave out what is no address, and the shop would wait for that mail.
  if (
    ![smtp.from, to].every((text) =>
      parseAddresses(text, { flatten: true }).every(({ address }) => /.@./.test(address)),
    )
  ) {
    throw fail("MAIL_SETTINGS", "Sender and receiver must be mail addresses, with commas between several");
  }
  // isInteger also refuses NaN and fractions such as 587.5.
  if (!Number.isInteger(smtp.port) || smtp.port < 1 || smtp.port > 65_535) {
    throw fail("MAIL_SETTINGS", "The port is not a number from 1 to 65535");
  }
}

/** Login and mail travel encrypted, or not at all. */
function toOptions({ host, port, user, password }: SmtpConfig) {
  // A deployment can lead a host and port elsewhere. Its own CA certificate is handed on only for
  // such a moved server.
  const moved = findServerAddress({ hostname: host, port: String(port) });
  // Goes by the port in the settings, not by the moved one: 465 led to 2465 still starts with TLS.
  // On other ports requireTLS makes the library fail when the switch to TLS does not succeed,
  // before the login is sent.
  const isEncryptedAtOnce = port === IMPLICIT_TLS_PORT;
  return {
    host: moved?.hostname ?? host,
    port: moved ? Number(moved.port) : port,
    secure: isEncryptedAtOnce,
    requireTLS: !isEncryptedAtOnce,
    tls: { servername: moved?.servername, secureContext: createTrust(moved && getDeployment().serverCaCertificate) },
    auth: { user, pass: password },
    connectionTimeout: CONNECT_TIMEOUT_MS,
    greetingTimeout: CONNECT_TIMEOUT_MS,
    socketTimeout: SILENCE_TIMEOUT_MS,
    disableFileAccess: true,
    disableUrlAccess: true,
  };
}
