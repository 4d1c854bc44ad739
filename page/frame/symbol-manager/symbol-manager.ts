import { listedName } from "../../state/accounts/symbols/instrument";
import { wellKnownDescription } from "../../state/accounts/symbols/well-known-description";
import { type CatalogueSymbol, groupSymbolCatalogue } from "../../state/symbol-catalogue";
import type { BrokerSymbol, Connection } from "../../state/types";
import type { Lookup } from "../../texts";

/** The id of the tab with the well-known symbols that the program itself contains. No connection has this id. */
export const MARKET_TAB_ID = "__market__";
/** All tabs without symbols share this list, so that nothing is computed again when the user switches between them. */
export const EMPTY_SYMBOLS: readonly BrokerSymbol[] = [];

export type SymbolRow =
  | { kind: "category"; key: string; name: string; count: number; open: boolean }
  | { kind: "sub"; key: string; name: string; count: number }
  | { kind: "symbol"; key: string; symbol: CatalogueSymbol };

/** Returns the rows of the list from top to bottom. During a search, all categories are open. */
export function symbolRows(
  symbols: readonly CatalogueSymbol[],
  search: string,
  openCategories: ReadonlySet<string>,
): SymbolRow[] {
  const wanted = search.trim();
  const found = wanted === "" ? symbols : symbols.filter((symbol) => matchesSymbolSearch(symbol, wanted));
  const rows: SymbolRow[] = [];
  for (const { category, count, subs } of groupSymbolCatalogue(found)) {
    const open = wanted !== "" || openCategories.has(category);
    rows.push({ kind: "category", key: category, name: category, count, open });
    if (!open) continue;
    for (const { sub, items } of subs) {
      const key = `${category}\n${sub}`;
      if (sub) rows.push({ kind: "sub", key, name: sub, count: items.length });
      for (const symbol of items) rows.push({ kind: "symbol", key: `${key}\n${symbol.name}`, symbol });
    }
  }
  return rows;
}

const searchTexts = new WeakMap<CatalogueSymbol, string>();

export function matchesSymbolSearch(symbol: CatalogueSymbol, search: string): boolean {
  let text = searchTexts.get(symbol);
  if (text === undefined) {
    // Join the fields with line feeds. The user can't type a line feed, so a search can't match across two fields.
    const { name, description, category, sub } = symbol;
    text = [name, description, category, sub, wellKnownDescription(name)].join("\n").toUpperCase();
    searchTexts.set(symbol, text);
  }
  return text.includes(search.toUpperCase()) || text.includes(listedName(search));
}

export function catalogueEntryFromBridgeSymbol({ name, description, path, spread }: BrokerSymbol): CatalogueSymbol {
  const [category = "Andere", sub = ""] = (path ?? "").split(/[/\\]/).filter(Boolean);
  return { name, description: description || "", category, sub, spread };
}

/** Returns the connected accounts. The active account is included even if it isn't connected. */
export function connectionTabs(connections: readonly Connection[], active: Connection | null): Connection[] {
  const connected = connections.filter(({ state }) => state === "connected");
  return active && !connected.some(({ id }) => id === active.id) ? [active, ...connected] : connected;
}

const LOAD_ERRORS: readonly [pattern: RegExp, key: string][] = [
  [/not_connected|starting/i, "errConnecting"],
  [/timeout/i, "errTimeout"],
  [/not_implemented/i, "errNotImplemented"],
  [/too large/i, "errTooLarge"],
  [/no_bridge/i, "errNoBridge"],
];

export function symbolLoadErrorText(translate: Lookup, code: string): string {
  const key = LOAD_ERRORS.find(([pattern]) => pattern.test(code))?.[1] ?? "errGeneric";
  return translate(`symbolManager.${key}`, { reason: code });
}
