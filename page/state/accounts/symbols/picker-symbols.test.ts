import { expect, test } from "vitest";
import type { Connection } from "../../types";
import { filterPickerSymbols, findPickerSymbol } from "./picker-symbols";
import { placeholderSymbol } from "./read-symbols";

test("a user who looks at a coin and types XAUUSD gets gold at the broker, not at the exchange", () => {
  const account = (id: string, platform: string) => ({ id, label: id, platform }) as Connection;
  const connections = [account("broker", "mt5"), account("exchange", "crypto")];
  const lists = new Map(connections.map(({ id }) => [id, ["XAUUSD", "ETHUSD"].map(placeholderSymbol)]));
  const found = (query: string) => findPickerSymbol(connections, lists, query, "exchange")?.connectionId;
  expect([found("XAUUSD"), found("ETHUSD")]).toEqual(["broker", "exchange"]);
  // The list begins with the same account, and doesn't change its order while the user types the name.
  const first = (query: string) => filterPickerSymbols(connections, lists, query, "exchange")[0]?.connection.id;
  expect(["xa", "xau", "xauu", "xauusd"].map((typed) => first(typed.toUpperCase()))).toEqual(Array(4).fill("broker"));
  expect(["et", "eth", "ethusd"].map((typed) => first(typed.toUpperCase()))).toEqual(Array(3).fill("exchange"));
});
