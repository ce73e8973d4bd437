/*
 * Takes customers from the server's form to the sorted list, then replaces one and empties the
 * table.
 */
import { beforeEach, expect, test } from "vitest";
import { clearCustomersTable, countCustomers, listCustomers, upsertCustomer, upsertCustomers } from "./customers";

beforeEach(clearCustomersTable);

test("customers are stored under the server's id, listed by name, and replaced", async () => {
  upsertCustomers([
    { customerNumber: 1001, lastname: " Zander ", name: "ignored" },
    { _id: " 7 ", number: " K7 ", name: "adler", firstname: "Bo" },
    { _id: 8, name: "adler", firstname: "Al", email: null },
    { lastname: "without id" },
  ]);
  // Capitals sort before small letters, so `Zander` precedes `adler`, and equal names go by first
  // name. The id keeps its blanks, unlike the number.
  expect(listCustomers().map(({ id }) => id)).toEqual(["1001", "8", " 7 "]);
  expect(listCustomers()[0]).toEqual({
    id: "1001",
    number: "1001",
    name: "Zander",
    firstname: "",
    email: "",
    phone: "",
    note: "",
  });
  expect(listCustomers()[2]?.number).toBe("K7");
  upsertCustomer({ _id: 8, name: "Berg" });
  expect(await countCustomers()).toBe(3);
  // The first name `Al` is gone: a new row replaces all fields, including those it doesn't
  // mention.
  expect(listCustomers()[0]).toMatchObject({ id: "8", name: "Berg", firstname: "" });
  clearCustomersTable();
  expect([await countCustomers(), listCustomers()]).toEqual([0, []]);
});
