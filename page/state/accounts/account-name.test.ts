import { expect, test } from "vitest";
import { accountName } from "./account-name";

test.each([
  [{ broker: "Südlicht Trading", label: "Büro-PC" }, "Südlicht Trading · Büro-PC"],
  [{ broker: "Nordwind Markets", label: "Nordwind Markets" }, "Nordwind Markets"],
  [{ broker: "Nordwind", label: "nordwind demo" }, "nordwind demo"],
  [{ broker: "", label: "Büro-PC" }, "Büro-PC"],
  [{ broker: "Nordwind", label: null }, "Nordwind"],
  [{}, "a"],
])("%o", (account, name) => {
  expect(accountName({ id: "a", ...account }, {})).toBe(name);
  expect(accountName({ id: "a", ...account }, { a: "Depot" })).toBe("Depot");
});
