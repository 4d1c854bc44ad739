import { expect, test } from "vitest";
import type { Connection } from "../../types";
import { findPickerSymbol } from "./picker-symbols";
import { placeholderSymbol } from "./read-symbols";

test("a user who looks at a coin and types XAUUSD gets gold at the broker, not at the exchange", () => {
  const account = (id: string, platform: string) => ({ id, label: id, platform }) as Connection;
  const connections = [account("broker", "mt5"), account("exchange", "crypto")];
  const lists = new Map(connections.map(({ id }) => [id, ["XAUUSD", "ETHUSD"].map(placeholderSymbol)]));
  const found = (query: string) => findPickerSymbol(connections, lists, query, "exchange")?.connectionId;
  expect([found("XAUUSD"), found("ETHUSD")]).toEqual(["broker", "exchange"]);
});
