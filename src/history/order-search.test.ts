/*
 * Checks the label's parts: a blank external number gives way to the order number, a numeric
 * customer number is accepted, and an empty order gets the German fallback.
 */
import { expect, test } from "vitest";
import type { SyncOrder } from "../sales/types";
import { orderLabel } from "./order-search";

test.each<[order: object, label: string]>([
  [{ externalOrderNumber: " ", orderNumber: "B-1", creationDate: " 2026-12-24 16:30:00" }, "B-1 · 2026-12-24 16:30:00"],
  [{ externalOrderNumber: "WEB-7", orderNumber: "B-1", customerNumber: 10042 }, "WEB-7 · 10042"],
  [{}, "Unbekannter Auftrag"],
])("the order %j is labelled %j", (order, label) => {
  expect(orderLabel(order as SyncOrder)).toBe(label);
});
