/*
 * Runs the customer table through storing, listing, lookup and replacing as one sequence, in which
 * later steps count on the rows stored before.
 */
import { beforeEach, expect, test } from "vitest";
import {
  clearCustomersTable,
  countCustomers,
  getCustomerById,
  getCustomerByNumber,
  listCustomers,
  upsertCustomer,
  upsertCustomers,
} from "./customers";

beforeEach(clearCustomersTable);

test("customers are stored under the server's id, found by id and number, and replaced", () => {
  upsertCustomers([
    { customerNumber: 1001, lastname: " Zander ", name: "ignored" },
    { _id: " 7 ", number: " K7 ", name: "adler", firstname: "Bo" },
    { _id: 8, name: "adler", firstname: "Al", email: null },
    { lastname: "without id" },
  ]);
  // The entry without an id is dropped, and 8 comes before " 7 " although it was stored later. Ids
  // keep their spaces while names are trimmed.
  expect(listCustomers().map(({ id }) => id)).toEqual(["1001", "8", " 7 "]);
  expect(getCustomerById("1001")).toEqual({
    id: "1001",
    number: "1001",
    name: "Zander",
    firstname: "",
    email: "",
    phone: "",
    note: "",
  });
  expect(getCustomerByNumber(" K7 ")?.id).toBe(" 7 ");
  expect([getCustomerByNumber(" "), getCustomerById("")]).toEqual([null, null]);
  upsertCustomer({ _id: 8, name: "Berg" });
  // Replacing drops the old first name instead of merging it in.
  expect([countCustomers(), getCustomerById("8")?.name, getCustomerById("8")?.firstname]).toEqual([3, "Berg", ""]);
  clearCustomersTable();
  expect([countCustomers(), listCustomers()]).toEqual([0, []]);
});
