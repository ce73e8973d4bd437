/*
 * Checks the backup documents by parsing the texts that the builders answer, and checks how a
 * receipt's type is chosen. The receipts come from receiptWith, a paid cash sale of 3.50 without a
 * signature, over which each test lays its own changes. The signature in SIGNED and the device in
 * tseStatus are added where a QR text is expected.
 */
import { expect, test } from "vitest";
import type { SumUpTransaction } from "../payments/transaction-store";
import type { Receipt } from "../sales/types";
import { SECRET_SETTING_KEYS } from "../storage/settings-keys";
import {
  buildReceiptBackupPayload,
  buildReconciliationBackupPayload,
  buildSettingsBackupPayload,
  classifyReceiptBackupType,
} from "./documents";

const backedUpAt = "2025-01-14T09:30:12.345Z";

/**
 * Changes replace whole members and are not merged into them: whoever changes the lines must give
 * complete ones, as the withdrawal case does by spreading the first line.
 */
function receiptWith(changes: Partial<Receipt> = {}): Receipt {
  return {
    id: "R-00001",
    status: "paid",
    currency: "EUR",
    total: 3.5,
    lines: [{ id: "1", productId: "7", name: "Käse", qty: 1, price: 3.5, taxRate: 7, rebatePct: 0, imageUri: "data:" }],
    createdAt: backedUpAt,
    completedAt: backedUpAt,
    paymentMethod: "cash",
    cashGiven: 5,
    cashChange: 1.5,
    returnOf: null,
    reconciliationId: null,
    customerNumber: null,
    externalOrderNumber: null,
    synced: false,
    tseTransactionNumber: "12",
    tseStart: null,
    tseFinish: null,
    tseContext: null,
    tseError: "",
    ...changes,
  };
}

/**
 * The context leaves public key and algorithm empty, so a QR text comes about only if the device's
 * status supplies the key.
 */
const SIGNED: Partial<Receipt> = {
  tseStart: {
    transactionNumber: "12",
    signatureCounter: "1",
    signatureValue: "YQ==",
    logTime: "2025-01-14T09:30:00Z",
    serialNumber: "",
  },
  tseFinish: {
    signatureCounter: "2",
    signatureValue: "Yg==",
    logTime: "2025-01-14T09:30:12Z",
    processType: "Kassenbeleg-V1",
  },
  tseContext: {
    clientId: "Kasse 1",
    processData: "Beleg^0.00_3.50_0.00_0.00_0.00^3.50:Bar",
    publicKey: "",
    algorithm: "",
    timeFormat: "",
    signingTimeFormat: "",
  },
};

/**
 * Fills the gaps in SIGNED: with its empty key and no status, buildTseQrSafe would answer null.
 */
const tseStatus = {
  source: "cloud" as const,
  serial: "ab",
  publicKey: `04${"11".repeat(64)}`,
  algorithm: "ecdsa-plain-SHA256",
};

test("a receipt's document holds the receipt without pictures, its signature and the till, in a fixed order", () => {
  const input = { receipt: receiptWith(SIGNED), tseStatus, baseInfo: { company: "Ährengold" }, backedUpAt };
  const { eventType, body } = buildReceiptBackupPayload(input);
  expect(eventType).toBe("receipt");
  const document = JSON.parse(body);
  // Writing the parsed document again gives the same text only if it was indented by two spaces
  // and ended with a newline.
  expect(body).toBe(`${JSON.stringify(document, null, 2)}\n`);
  // Comparing lists checks the order too. The reason and the card payment are missing from it
  // because undefined members are dropped, while cashRegisterId is there as an empty string.
  expect(Object.keys(document)).toEqual(
    "schemaVersion type backedUpAt cashRegisterId company locationName receipt tse".split(" "),
  );
  expect(Object.keys(document.tse)).toEqual("transactionNumber start finish context qrString error device".split(" "));
  expect(document).toMatchObject({ schemaVersion: 1, type: "receipt", backedUpAt, company: "Ährengold" });
  expect(document.tse).toMatchObject({ qrString: expect.stringMatching(/^V0;Kasse 1;/), error: null });
  expect(document.receipt.lines).toEqual([expect.not.objectContaining({ imageUri: expect.anything() })]);

  // The opposite case: optional members are given and so appear, but signature and status are
  // missing, which makes QR text and device null.
  const cardPayment = { id: "1", transactionCode: "T1", raw: { status: "SUCCESSFUL" } } as unknown as SumUpTransaction;
  const full = buildReceiptBackupPayload({ receipt: receiptWith(), backedUpAt, cardPayment, reason: "why" });
  expect(JSON.parse(full.body)).toMatchObject({
    reason: "why",
    sumupTransaction: cardPayment,
    tse: { qrString: null, device: null },
  });
});

test("a signature that makes no QR code doesn't keep the receipt from its document", () => {
  // The finish time can't be read as a time; everything else is as in the second receipt, which
  // must still get its QR text.
  const unreadable = { ...SIGNED, tseFinish: { ...SIGNED.tseFinish!, logTime: "yesterday" } };
  const receipts = [receiptWith(unreadable), receiptWith(SIGNED)];
  const reconciliation = { id: 3, createdAt: backedUpAt };
  const { body } = buildReconciliationBackupPayload({ reconciliation, report: null, receipts, tseStatus, backedUpAt });
  const document = JSON.parse(body);
  // The typeof of null is "object": the first receipt has no QR text, the second has one.
  expect(document.receipts.map(({ tseQrString }: { tseQrString: string | null }) => typeof tseQrString)).toEqual([
    "object",
    "string",
  ]);
  expect(document).toMatchObject({ reconciliation, report: null, tse: { device: { source: "cloud", serial: "ab" } } });
});

// Several rows fit two rules and so pin down their order: the cancelled invoice is a storno, the
// return paid by invoice a retoure, and the invoice over -5 stays an invoice. The NaN total is not
// below zero and ends as a plain receipt.
test.each([
  ["storno", { status: "cancelled", paymentMethod: "invoice" }],
  ["withdrawal", { total: -5, lines: [{ ...receiptWith().lines[0]!, cashMovement: "withdrawal" }] }],
  ["retoure", { returnOf: "R-00000", paymentMethod: "invoice" }],
  ["invoice", { total: -5, paymentMethod: "invoice" }],
  ["retoure", { total: -5 }],
  ["receipt", { total: Number.NaN }],
] as const)("a %s is told by %o", (type, changes) => {
  expect(classifyReceiptBackupType(receiptWith(changes as Partial<Receipt>))).toBe(type);
});

test("the settings' document holds none of the credentials", () => {
  const secrets = Object.fromEntries([...SECRET_SETTING_KEYS].map((key) => [key, `geheim ${key}`]));
  // The id of the access key stands after the spread secrets, so "AKIA" holds even if they contain
  // that key too. It must survive, while the secrets must not.
  const settings = { zz: "1", ...secrets, s3backupaccesskey: "AKIA", company: "Ährengold" };
  const document = JSON.parse(buildSettingsBackupPayload({ settings, source: "tse", backedUpAt }).body);
  expect(document).toEqual({
    schemaVersion: 1,
    type: "settings",
    backedUpAt,
    source: "tse",
    settings: { company: "Ährengold", s3backupaccesskey: "AKIA", zz: "1" },
  });
  // The names as the shops' bucket readers know them.
  const named =
    "tsebindpin tseauthtoken epsontsesecretkey epsontsepuk epsontseadminpin epsontsetimeadminpin syncauthtoken sumupapikey sumupaffiliatekey sumupiotkey smtppassword s3backupsecretkey adminpin";
  // Further secret keys may be added without touching this list, but if one of these names is
  // dropped or renamed, the test fails.
  expect(Object.keys(secrets)).toEqual(expect.arrayContaining(named.split(" ")));
});
