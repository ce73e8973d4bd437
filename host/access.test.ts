import { Socket } from "node:net";
import { expect, test, vi } from "vitest";
import { drawAddress } from "./access";

// As behind a firewall that drops what it forbids.
vi.mock("node:net", async (load) => ({ ...(await load<typeof import("node:net")>()), connect: () => new Socket() }));

test("where no connection reaches a drawn address, the till takes the one that every device has", async () => {
  expect(await drawAddress()).toBe("127.0.0.1");
});
