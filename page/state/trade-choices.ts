import { isRecord } from "../../src/page-api/is-record";
import { readJson, writeText } from "./storage/local-storage";

export const TRADE_WAHL_KEY = "brantel-trade-wahl-v1";

/** The id of the connection that the user chose, by symbol. */
export type TradeChoices = Readonly<Record<string, string>>;

/** Returns the user's answers to "which account?", by panel id and symbol. The caller may change the result. */
export function readTradeChoices(): Record<string, Record<string, string>> {
  const stored = readJson(TRADE_WAHL_KEY);
  if (!isRecord(stored)) return {};
  return Object.fromEntries(
    Object.entries(stored)
      .filter((entry): entry is [string, Record<string, unknown>] => isRecord(entry[1]))
      .map(([panelId, choices]) => [
        panelId,
        Object.fromEntries(
          Object.entries(choices).filter((choice): choice is [string, string] => typeof choice[1] === "string"),
        ),
      ]),
  );
}

export const loadTradeChoices = (panelId: string): TradeChoices =>
  new Map(Object.entries(readTradeChoices())).get(panelId) ?? {};

/** Stores the user's answer to "which account?" for a symbol in a panel. Null deletes the stored answer. */
export function saveTradeChoice(panelId: string, symbol: string, connectionId: string | null): void {
  const choices = new Map(Object.entries(readTradeChoices()));
  const ofPanel = new Map(Object.entries(choices.get(panelId) ?? {}));
  if (connectionId === null) ofPanel.delete(symbol);
  else ofPanel.set(symbol, connectionId);
  choices.set(panelId, Object.fromEntries(ofPanel));
  writeText(TRADE_WAHL_KEY, JSON.stringify(Object.fromEntries(choices)));
}

export function forgetTradeChoices(panelId: string): void {
  const { [panelId]: former, ...others } = readTradeChoices();
  if (former) writeText(TRADE_WAHL_KEY, JSON.stringify(others));
}

/** Deletes the stored answers to "which account?" for which `isMeant` returns true, in all panels. */
export function forgetAnswers(isMeant: (panelId: string, symbol: string, connectionId: string) => boolean): void {
  const before = readTradeChoices();
  const kept = Object.entries(before).map(([panelId, choices]) => [
    panelId,
    Object.fromEntries(Object.entries(choices).filter(([symbol, id]) => !isMeant(panelId, symbol, id))),
  ]);
  const text = JSON.stringify(Object.fromEntries(kept));
  if (text !== JSON.stringify(before)) writeText(TRADE_WAHL_KEY, text);
}

/** Returns the account that the user chose for the symbol, or null if `candidates` no longer contains this account. */
export function rememberedTradeChoice(
  choices: TradeChoices,
  symbol: string,
  candidates: readonly { connectionId: string }[],
): string | null {
  const remembered = Object.hasOwn(choices, symbol) ? choices[symbol] : undefined;
  return candidates.find(({ connectionId }) => connectionId === remembered)?.connectionId ?? null;
}
