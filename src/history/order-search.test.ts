import { expect, test } from "vitest";
import { orderLabel } from "./order-search";

test.each([
  ["2026-12-24 16:30:00", "24.12.2026, 16:30"],
  ["2026-12-24T16:30:00", "24.12.2026, 16:30"],
  ["24.12.2026", "24.12.2026"],
  ["2026-99-24 16:30", "2026-99-24 16:30"],
  ["Lager 5", "Lager 5"],
])("the order date %j is shown as %j", (creationDate, shown) => {
  expect(orderLabel({ orderNumber: "B-1", creationDate })).toBe(`B-1 · ${shown}`);
});
