import { afterEach, expect, test } from "vitest";
import { placeholderSymbol } from "../../../state/accounts/symbols/read-symbols";
import { SymbolListsStore } from "../../../state/accounts/symbols/symbol-lists";
import type { BrokerSymbol } from "../../../state/types";
import { findSymbolRecord, symbolTerms, withVolumes } from "./symbol-records";

const listed = (...symbols: (Partial<BrokerSymbol> & { name: string })[]) => ({
  symbols: symbols.map((symbol) => ({ ...placeholderSymbol(symbol.name), ...symbol })),
  truncated: false,
  error: null,
});
afterEach(() => SymbolListsStore.setState({ lists: new Map() }));

async function termsOf(connectionId: string, symbol: string) {
  const found = await findSymbolRecord(connectionId, symbol);
  return found.art === "ok" ? symbolTerms(withVolumes(found.record, symbol), symbol) : found.art;
}

test("an account that knows names alone takes the strictest volumes that others have for the symbol", async () => {
  const lists = new Map([
    ["elsewhere", listed({ name: "US30" }, { name: "DAX40" })],
    ["a", listed({ name: "US30.m", volume_min: 0.1, volume_step: 0.1, volume_max: 50 })],
    ["b", listed({ name: "US30", volume_min: 0.01, volume_step: 0.01, volume_max: 20, digits: 1 })],
  ]);
  SymbolListsStore.setState({ lists });
  expect(await termsOf("elsewhere", "US30")).toMatchObject({
    volumeMin: 0.1,
    volumeStep: 0.1,
    volumeMax: 20,
    digits: 2,
  });
  expect(await termsOf("elsewhere", "DAX40")).toMatchObject({ volumeMin: 0, volumeStep: 0, volumeMax: 0 });
  expect(await termsOf("b", "US30")).toMatchObject({ volumeMin: 0.01, volumeMax: 20 });
});

test("a symbol without decimals has none", () => {
  expect(symbolTerms({ ...placeholderSymbol("JP225"), digits: 0 }, "JP225")).toMatchObject({ digits: 0 });
  expect(symbolTerms(placeholderSymbol("JP225"), "JP225")).toMatchObject({ digits: 2 });
});
