/*
 * Sends mails with smtpMail to a mail server peer and checks what arrives there, or which failure
 * code comes back. One server starts before the tests, and its deployment leads the mail host's
 * name and port to the peer's real address. Tests that need another server put a different
 * deployment in its place, which is state shared by the whole module. The last group sets slow
 * lines between client and server and moves a faked clock instead of waiting.
 */
import { once } from "node:events";
import { type AddressInfo, connect, createServer, type Socket } from "node:net";
import { afterAll, afterEach, beforeAll, describe, expect, test, vi } from "vitest";
import { type MailServerOptions, type MailServerPeer, startMailServer } from "../../peers/mail-server";
import { setDeployment } from "../../src/platform/deployment";
import type { EmailMessage } from "../../src/platform/smtp-mail";
import { smtpMail } from "./smtp-mail";

let server: MailServerPeer;
beforeAll(async () => {
  server = await startMailServer();
  setDeployment(server.deployment);
});
// Deployment and faults outlive a test, so both are put back here. A test may change them without
// tidying up, even when it fails halfway.
afterEach(() => {
  setDeployment(server.deployment);
  server.setFaults({});
});
afterAll(() => server.close());

const messageFor = (changes: Partial<EmailMessage> = {}, smtp: Partial<EmailMessage["smtp"]> = {}): EmailMessage => ({
  smtp: {
    from: "kasse@laden.example",
    host: server.host,
    port: 587,
    user: server.user,
    password: server.password,
    ...smtp,
  },
  to: "chefin@laden.example, buero@laden.example",
  subject: "Kassenabschluss für Müller & Söhne",
  text: "Guten Abend",
  attachments: [],
  ...changes,
});

test.each([587, 465])("a mail arrives whole through port %i", async (port) => {
  // Byte 255 never occurs in UTF-8, so content that was treated as text on its way would not
  // compare equal.
  const content = Buffer.concat([Buffer.from([0, 255]), Buffer.alloc(300_000, "ab")]);
  const attachments = [{ filename: "Bäckerei.db", mimeType: "application/x-sqlite3", content }];
  await smtpMail.sendMail(messageFor({ html: "<p>Guten Abend</p>", attachments }, { port }));
  const mail = server.mails.at(-1)!;
  expect(mail).toMatchObject({
    subject: "Kassenabschluss für Müller & Söhne",
    receivers: ["chefin@laden.example", "buero@laden.example"],
    html: "<p>Guten Abend</p>",
    attachments: [{ filename: "Bäckerei.db", contentType: "application/x-sqlite3" }],
  });
  expect(mail.attachments[0]!.content.equals(content)).toBe(true);
});

// The two rows with a refused receiver take different ways: with one of two refused the library
// resolves and lists it as rejected, with the only one refused it throws. MAIL_SETTINGS comes from
// checkMessage alone, so those rows end before a connection is opened.
test.each<[code: string, changes: Partial<EmailMessage>, smtp: Partial<EmailMessage["smtp"]>, faults: object]>([
  ["MAIL_LOGIN", {}, { password: "falsch" }, {}],
  ["MAIL_ADDRESS", {}, {}, { refusedReceiver: "buero@laden.example" }],
  ["MAIL_ADDRESS", { to: "buero@laden.example" }, {}, { refusedReceiver: "buero@laden.example" }],
  ["MAIL_TOO_LARGE", {}, {}, { maxBytes: 10 }],
  ["MAIL_SETTINGS", { to: "a@laden.example\r\nBcc: fremd@x.example" }, {}, {}],
  ["MAIL_SETTINGS", {}, { port: Number.NaN }, {}],
  ["MAIL_SETTINGS", {}, { from: " " }, {}],
  ["MAIL_SETTINGS", {}, { from: "Bäckerei Müller" }, {}],
  ["MAIL_SETTINGS", { to: "chefin@laden.example, buero" }, {}, {}],
  ["MAIL_SETTINGS", { to: "chefin@laden.example buero@laden.example" }, {}, {}],
])("%s: %o %o %o", async (code, changes, smtp, faults) => {
  server.setFaults(faults);
  await expect(smtpMail.sendMail(messageFor(changes, smtp))).rejects.toMatchObject({ code });
});

test.each<[code: string, options: MailServerOptions]>([
  ["MAIL_UNENCRYPTED", { isUnencrypted: true }],
  ["MAIL_CERTIFICATE", { certifiedName: "fremd.example" }],
])("%s: nothing is sent to a server with %o", async (code, options) => {
  // The message still names the first server's host; the new deployment alone leads it to this
  // one.
  const other = await startMailServer(options);
  setDeployment(other.deployment);
  await expect(smtpMail.sendMail(messageFor())).rejects.toMatchObject({ code });
  expect(other.mails).toEqual([]);
  await other.close();
});

test("the wrong port and a server that is switched off are told apart", async () => {
  const { serverAddresses } = server.deployment;
  const withAddress = (address: string) =>
    setDeployment({ ...server.deployment, serverAddresses: { [`${server.host}:465`]: address } });
  // Leads port 465 to the address of port 587. The client starts TLS at once while the server
  // speaks plain text, and the error text of that mismatch is what FAILURES turns into MAIL_PORT.
  withAddress(serverAddresses[`${server.host}:587`]!);
  await expect(smtpMail.sendMail(messageFor({}, { port: 465 }))).rejects.toMatchObject({ code: "MAIL_PORT" });
  withAddress("127.0.0.1:1");
  await expect(smtpMail.sendMail(messageFor({}, { port: 465 }))).rejects.toMatchObject({ code: "MAIL_UNREACHABLE" });
});

describe("a line on which each piece takes a second", () => {
  // Just the two timeout functions are faked. setInterval stays real, so the drip runs by itself
  // and pushes the faked clock on. That clock also follows real time, so short timeouts still
  // fire.
  beforeAll(() => void vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"], shouldAdvanceTime: true }));
  afterAll(() => void vi.useRealTimers());
  const passSecond = () => vi.advanceTimersByTime(1_000);

  async function withServer(serve: (client: Socket) => void, run: () => Promise<void>): Promise<void> {
    const other = createServer(serve).listen(0, "127.0.0.1");
    await once(other, "listening");
    const address = `127.0.0.1:${(other.address() as AddressInfo).port}`;
    setDeployment({ ...server.deployment, serverAddresses: { [`${server.host}:587`]: address } });
    await run();
    other.close();
  }

  test("an answer that drips byte by byte is given up", async () => {
    const greet = (client: Socket) => {
      client.write("220 mail\r\n");
      client.once("data", () => {
        // Each written byte moves the clock by one second, so after some 60 bytes the 60 000 ms of
        // limitAnswers are over. A limit on silence would not end this, as the next byte is there
        // within milliseconds.
        const drip = setInterval(() => client.write("x", passSecond), 5);
        // The client leaves in the middle of the answer. A later write can then raise an error,
        // which without a listener would be uncaught.
        client.on("error", () => {});
        client.on("close", () => clearInterval(drip));
      });
    };
    await withServer(greet, () =>
      expect(smtpMail.sendMail(messageFor())).rejects.toMatchObject({ code: "MAIL_UNREACHABLE" }),
    );
  });

  test("a large mail may take a slow line longer than any answer", async () => {
    const port = Number(server.deployment.serverAddresses[`${server.host}:587`]!.split(":")[1]);
    const slowDown = (client: Socket) => {
      const onward = connect(port, "127.0.0.1");
      onward.pipe(client);
      // The rest waits in buffers, and the sender takes it for sent.
      let slowPieces = 100;
      // The first 100 pieces cost a second each, more than the 60 seconds allowed for an answer.
      // The mail must pass all the same, because no answer timer runs between the server's
      // go-ahead and the end of the mail.
      client.on("data", (chunk) => {
        onward.write(chunk);
        if (slowPieces-- > 0) passSecond();
      });
    };
    // In base64 this is about 19 MB. At 64 KiB or less for each piece it gives well over 100
    // pieces, so the slow stretch falls into the mail itself and not just into the commands before
    // it.
    const content = Buffer.alloc(14_000_000);
    await withServer(slowDown, () =>
      smtpMail.sendMail(
        messageFor({ attachments: [{ filename: "a.db", mimeType: "application/x-sqlite3", content }] }),
      ),
    );
    expect(server.mails.at(-1)?.attachments[0]?.size).toBe(content.length);
  });
});
