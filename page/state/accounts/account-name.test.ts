import { expect, test, vi } from "vitest";
import type { Connection } from "../types";
import { accountName, nameOfAccount } from "./account-name";
import { BrokerStore } from "./broker-store";

test.each([
  [{ broker: "Südlicht Trading", label: "Büro-PC" }, "Südlicht Trading · Büro-PC"],
  [{ broker: "Nordwind Markets", label: "Nordwind Markets" }, "Nordwind Markets"],
  [{ broker: "Nordwind", label: "nordwind demo" }, "nordwind demo"],
  [{ broker: "", label: "Büro-PC" }, "Büro-PC"],
  [{ broker: "Nordwind", label: null }, "Nordwind"],
  [{}, "a"],
])("the name of %o is %s", (account, name) => {
  expect(accountName({ id: "a", ...account }, {})).toBe(name);
  expect(accountName({ id: "a", ...account }, { a: "Depot" })).toBe("Depot");
});

test("two accounts with the same name are shown with their ids", () => {
  const accounts = ["a", "b"].map((id) => ({ id, broker: "Nordwind", label: "Nordwind" }));
  const names = (own: Record<string, string>) => accounts.map(({ id }) => nameOfAccount(id, "", own, accounts));
  expect(names({})).toEqual(["Nordwind · a", "Nordwind · b"]);
  expect(names({ b: "Depot" })).toEqual(["Nordwind", "Depot"]);
});

test("after a reload, an account keeps its name before it is listed again", async () => {
  BrokerStore.getState().setConnections([
    { id: "crypto-bitget", broker: "Bitget", label: null } as never as Connection,
  ]);
  vi.resetModules();
  const anew = await import("./account-name");
  expect(anew.nameOfAccount("crypto-bitget", "bitget")).toBe("Bitget");
});
