/*
 * Checks the editor against an opened card shop: a payment under way keeps its reader and the
 * account in place, and viewing the other variant leaves the stored one alone.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { openReceiptWith, resetTill } from "../../sales/testing";
import { getSumUpCardVariant, getSumUpReaderId } from "../../storage/settings/sumup";
import { type CardShop, openCardShop } from "../../testing/card-shop";
import { beginAttempt } from "../attempt";
import { SumUpSettingsEditor } from "./settings-editor";

let shop: CardShop;
let editor: SumUpSettingsEditor;

beforeEach(async () => {
  for (const level of ["log", "warn"] as const) vi.spyOn(console, level).mockImplementation(() => {});
  resetTill();
  shop = await openCardShop();
  editor = new SumUpSettingsEditor();
});
afterEach(async () => {
  await shop.close();
  vi.restoreAllMocks();
});

test("neither reader nor account can go during a payment: nobody else knows what becomes of it", async () => {
  // Both refusals below depend on this attempt, which belongs to the very reader that is to be
  // deleted.
  beginAttempt(openReceiptWith({}), { id: "sumup-1", readerId: shop.readerId });
  await editor.loadReaders();
  await editor.onDeleteReader(shop.readerId);
  expect(editor.getState().snackbar).toContain("offene Zahlung");
  // Emptied so that the second match can't be the message left by the first refusal.
  editor.setState({ snackbar: "" });
  await editor.onDisconnect();
  expect([editor.getState().snackbar, getSumUpCardVariant()]).toEqual([
    expect.stringContaining("offene Zahlung"),
    "solo",
  ]);
  // A refusal has to come before any change, in the till's storage as well as at the card service.
  expect([getSumUpReaderId(), shop.cards.readers.size]).toEqual([shop.readerId, 1]);
});

test("a look at the readers of phones leaves the till's own in use", () => {
  editor.onCardVariantChange("lite");
  expect([editor.getState().cardVariant, getSumUpCardVariant()]).toEqual(["lite", "solo"]);
});
