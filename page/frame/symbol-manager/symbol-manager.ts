import { type CatalogueSymbol, groupSymbolCatalogue } from "../../state/symbol-catalogue";
import type { BrokerSymbol, Connection } from "../../state/types";
import type { Lookup } from "../../texts";

/** The tab of the fixed catalogue; never the id of a connection. */
export const MARKET_TAB_ID = "__market__";
/** One list for every tab without symbols, so that changing between them computes nothing anew. */
export const EMPTY_SYMBOLS: readonly BrokerSymbol[] = [];

export type SymbolRow =
  | { kind: "category"; key: string; name: string; count: number; open: boolean }
  | { kind: "sub"; key: string; name: string; count: number }
  | { kind: "symbol"; key: string; symbol: CatalogueSymbol };

/** The lines of the list from top to bottom. While something is searched, every category is open. */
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
    // No search text holds a line feed, so none can match across two fields.
    text = [symbol.name, symbol.description, symbol.category, symbol.sub].join("\n").toUpperCase();
    searchTexts.set(symbol, text);
  }
  return text.includes(search.toUpperCase());
}

export function catalogueEntryFromBridgeSymbol({ name, description, path, spread }: BrokerSymbol): CatalogueSymbol {
  const [category = "Andere", sub = ""] = (path ?? "").split(/[/\\]/).filter(Boolean);
  return { name, description: description || "", category, sub, spread };
}

/** The connected accounts; the active one is always there. */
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
