/*
 * Runs a mail server on two loopback ports, one that begins plain and one with TLS from the start,
 * plus a web page that shows what arrived. Both ports share the same handlers, `mails` and
 * `faults`, and the handlers read the faults at each step, so a change also meets sessions under
 * way. A mail has to get past login, receiver and size before it is parsed and kept.
 */
import type { AddressInfo } from "node:net";
import { type ParsedMail, simpleParser } from "mailparser";
import { SMTPServer, type SMTPServerOptions } from "smtp-server";
import { escapeHtml } from "../src/base/escape-html";
import { createServerIdentity } from "./certificates";
import { listen } from "./listen";
import { type Peer, startPeer } from "./peer";

const VIEW_PATH = "/-/mails/";
const MAX_KEPT = 50;

export interface ReceivedMail extends ParsedMail {
  /** By the envelope, which decides where a mail goes. */
  receivers: string[];
  raw: Buffer;
}

/** Taken back by naming the neutral value. */
export interface MailFaults {
  refusesLogin: boolean;
  refusedReceiver: string;
  maxBytes: number;
}

export interface MailServerOptions {
  /** For STARTTLS. 0 takes any free port, as for the others. */
  port?: number;
  /** For TLS from the beginning. */
  securePort?: number;
  /** Shows the mails to people, without a login. */
  viewPort?: number;
  /** Offers no encryption, as some old servers do. */
  isUnencrypted?: boolean;
  /** For whom the certificate is made out, if not for the server. */
  certifiedName?: string;
}

export interface MailServerPeer {
  name: string;
  viewUrl: string;
  host: string;
  user: string;
  password: string;
  mails: readonly ReceivedMail[];
  setFaults(faults: Partial<MailFaults>): void;
  /** For the till's deployment: leads the server's name here. */
  deployment: { serverAddresses: Record<string, string>; serverCaCertificate: string };
  close(): Promise<void>;
}

const NO_FAULTS: MailFaults = { refusesLogin: false, refusedReceiver: "", maxBytes: 20_000_000 };

const refuse = (responseCode: number, message: string) => Object.assign(new Error(message), { responseCode });

/** A provider's server that delivers to nobody and keeps what it gets. */
export async function startMailServer(options: MailServerOptions = {}): Promise<MailServerPeer> {
  const host = "mail.kolvani.example";
  const user = "kasse@kolvani.example";
  // The spaces at both ends belong to it: a client that trims its settings can't log in.
  const password = " Geheim mit Leerzeichen ";
  // With a `certifiedName` other than `host`, clients that check the name find the certificate
  // made out for somebody else.
  const { caCertificate, certificate, key } = await createServerIdentity([options.certifiedName ?? host]);
  const mails: ReceivedMail[] = [];
  let faults = NO_FAULTS;

  const behaviour: SMTPServerOptions = {
    key,
    cert: certificate,
    ...(options.isUnencrypted && { disabledCommands: ["STARTTLS"], allowInsecureAuth: true }),
    onAuth(login, _session, answer) {
      const isKnown = login.username === user && login.password === password && !faults.refusesLogin;
      answer(isKnown ? null : refuse(535, "5.7.8 Authentication credentials invalid"), { user });
    },
    onRcptTo({ address }, _session, answer) {
      answer(address === faults.refusedReceiver ? refuse(550, "5.1.1 No such user here") : null);
    },
    onData(stream, { envelope }, answer) {
      const chunks: Buffer[] = [];
      stream.on("data", (chunk) => chunks.push(chunk));
      stream.on("end", async () => {
        const raw = Buffer.concat(chunks);
        // Judged once the whole mail has been read. Exactly `maxBytes` still passes: by default
        // 20,000,000 bytes are kept and 20,000,001 refused.
        if (raw.length > faults.maxBytes) return answer(refuse(552, "5.3.4 Message size exceeds fixed limit"));
        const receivers = envelope.rcptTo.map(({ address }) => address);
        // Parsed and listed before the answer, so a client that has been told of success finds its
        // mail in `mails`.
        mails.push({ ...(await simpleParser(raw)), receivers, raw });
        // Drops the oldest: of 51 mails one goes. With 3, the count is -47, which `splice` takes
        // as none.
        mails.splice(0, mails.length - MAX_KEPT);
        answer();
      });
    },
  };

  async function open(port?: number, secure = false): Promise<SMTPServer> {
    const server = new SMTPServer({ ...behaviour, secure });
    // An `error` event without a listener would be thrown and could end the process.
    server.on("error", () => undefined);
    // Goes past SMTPServer's own `listen`, so that a port reserved with `keepPort` can be taken
    // over here too.
    await listen(server.server, port);
    return server;
  }

  const servers = [await open(options.port), await open(options.securePort, true)];
  const [plain, secure] = servers.map(({ server }) => `127.0.0.1:${(server.address() as AddressInfo).port}`);
  const view: Peer = await startPeer({
    name: "mail server's mails",
    port: options.viewPort,
    // Paths below `/-/` go to `answerControl` instead. They carry no CORS headers, so pages from
    // other origins can't read the mails.
    answer: () => ({ status: 404 }),
    answerControl: ({ path }) => showMails(mails, path),
  });

  return {
    name: "mail server",
    viewUrl: view.url + VIEW_PATH,
    host,
    user,
    password,
    mails,
    setFaults(changes) {
      // Starts from the neutral values, so each call replaces the last: naming only `maxBytes`
      // lets logins through again.
      faults = { ...NO_FAULTS, ...changes };
    },
    deployment: {
      serverAddresses: { [`${host}:587`]: plain!, [`${host}:465`]: secure! },
      serverCaCertificate: caCertificate,
    },
    async close() {
      await Promise.all([view.close(), ...servers.map((server) => new Promise<void>((done) => server.close(done)))]);
    },
  };
}

/** A list, and behind it each mail's text and files. */
function showMails(mails: readonly ReceivedMail[], path: string) {
  // `/-/mails/3/0` becomes 3 and 0, the first file of the fourth mail. The bare view path gives 0
  // and no file, finds no attachment and so goes on to the list.
  const [mail, file] = path.slice(VIEW_PATH.length).split("/").map(Number);
  const attachment = mails[mail ?? -1]?.attachments[file ?? -1];
  if (attachment) return { headers: { "Content-Type": attachment.contentType }, body: attachment.content };
  if (path !== VIEW_PATH) return { status: 404 };
  const articles = mails.map(({ subject = "", receivers, text = "", attachments }, index) => {
    const files = attachments.map(
      ({ filename = "", size }, at) =>
        `<li><a href="${VIEW_PATH}${index}/${at}">${escapeHtml(filename)}</a> ${size} Bytes</li>`,
    );
    return `<h2>${escapeHtml(subject)}</h2><p>An ${escapeHtml(receivers.join(", "))}</p><ul>${files.join("")}</ul><pre>${escapeHtml(text)}</pre>`;
  });
  // Reversed only after the links were made: the newest mail comes first, and each link still has
  // its mail's position in `mails`.
  return {
    headers: { "Content-Type": "text/html; charset=utf-8" },
    body: `<!doctype html><html lang="de"><title>E-Mails</title><h1>${mails.length} E-Mails</h1>${articles.reverse().join("<hr>")}</html>`,
  };
}
