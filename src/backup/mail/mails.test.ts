import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { smtpMail } from "../../../host/modules/smtp-mail";
import { type MailServerPeer, startMailServer } from "../../../peers/mail-server";
import { formatDateTime } from "../../i18n";
import type { DatabaseBackupModule, SlimDatabaseExport } from "../../platform/database-backup";
import { getDeployment, setDeployment } from "../../platform/deployment";
import { getPlatform, installPlatform } from "../../platform/platform";
import { createReconciliation } from "../../sales/reconciliation";
import { resetTill } from "../../sales/testing";
import { saveBaseInfoSettings } from "../../storage/settings/base-info";
import { saveEmailSettings } from "../../storage/settings/email";
import { type BoundTse, bindCloudTse, openSignableReceipt, sell } from "../../testing/tse-peers";
import { runPostReconciliationBackups, sendDatabaseBackupEmail } from "./backup-mail";
import { sendLastReconciliationEmail, sendReconciliationEmail } from "./closing-mail";

let mail: MailServerPeer;
let tse: BoundTse;
let slim: SlimDatabaseExport;

beforeAll(async () => {
  mail = await startMailServer();
});
afterAll(() => mail.close());

beforeEach(async () => {
  vi.spyOn(console, "log").mockReturnValue();
  resetTill();
  tse = await bindCloudTse();
  setDeployment({ ...getDeployment(), ...mail.deployment });
  slim = { fileName: "orvane-backup-slim.db", byteLength: 3, bytes: Buffer.from("abc") };
  const DatabaseBackup = { exportSlimDatabase: async () => slim } as unknown as DatabaseBackupModule;
  installPlatform({ ...getPlatform(), modules: { SmtpMail: smtpMail, DatabaseBackup } });
  saveEmailSettings({
    emailSender: "kasse@laden.example",
    smtpHost: mail.host,
    smtpPort: " 587 ",
    smtpUser: mail.user,
    smtpPassword: mail.password,
    backupEmailReceiver: "buero@laden.example",
    reconciliationEmailReceiver: "chefin@laden.example",
  });
});
afterEach(async () => {
  await tse.close();
  vi.restoreAllMocks();
});

const lastMail = () => mail.mails.at(-1)!;

test("a closing arrives as picture, table and text with the day's receipts in their order", async () => {
  saveBaseInfoSettings({ locationName: 'Café "Am Markt", innen' });
  await expect(sendLastReconciliationEmail()).rejects.toThrow("Noch kein Tagesabschluss vorhanden");
  const ids: string[] = [];
  for (let count = 0; count < 3; count++) ids.push((await sell(await openSignableReceipt())).id);
  const { id, createdAt } = await createReconciliation();
  await sendLastReconciliationEmail();
  expect(lastMail().text).toContain(`#${id} vom ${formatDateTime(new Date(createdAt), "de")} als`);
  const [picture, table, text] = lastMail().attachments;
  expect(lastMail().subject).toBe(`Kassenabschluss #${id}`);
  expect([picture, table, text].map((file) => file!.filename)).toEqual(
    ["png", "csv", "txt"].map((ending) => `reconciliation-${id}.${ending}`),
  );
  expect(picture!.content.subarray(1, 4).toString()).toBe("PNG");
  const [, values, end] = table!.content.toString().split("\n");
  expect(end).toBe("");
  expect(values).toContain(`${id},${createdAt},"Café ""Am Markt"", innen",KASSE-1,`);
  const report = text!.content.toString();
  const places = ids.map((receiptId) => report.indexOf(receiptId, report.indexOf("=".repeat(48))));
  expect(places).toEqual(places.toSorted((a, b) => a - b));
  expect(places[0]).toBeGreaterThan(0);
  await expect(sendReconciliationEmail(99)).rejects.toThrow("missing reconciliation report");
});

test("the mail after a closing carries one export of the TSE, as long as it fits", async () => {
  await sell(await openSignableReceipt());
  const archive = tse.signing.exportTar();
  const { tseTarExport } = await runPostReconciliationBackups((await createReconciliation()).id);
  const [database, tar, description] = lastMail().attachments;
  expect(database!.content.toString()).toBe("abc");
  expect(tar!.content.equals(archive)).toBe(true);
  expect(description!.content.toString()).toBe(tseTarExport!.metaBody);
  expect(lastMail().text).toContain(tseTarExport!.fileName);

  slim = { ...slim, byteLength: 13_999_900, bytes: Buffer.alloc(13_999_900) };
  await sendDatabaseBackupEmail({ tseTarExport });
  expect(lastMail().attachments).toHaveLength(2);
  expect(lastMail().text).toContain("zu groß für eine E-Mail und liegt nicht bei");

  slim = { fileName: "orvane-backup-slim.db.gz", byteLength: 20_000_000, bytes: new Uint8Array() };
  await expect(sendDatabaseBackupEmail({ tseTarExport: null })).rejects.toThrow("20 MB");
  expect(lastMail()).toMatchObject({ attachments: [], text: expect.stringContaining("20 MB") });
});
