/** One row of a symbol list that the user browses. */
export interface CatalogueSymbol {
  name: string;
  description: string;
  category: string;
  sub: string;
  /** Only set for symbols that come from a connected broker. */
  spread?: number;
}

type Row = readonly [name: string, description: string];

const rows = (category: string, sub: string, entries: readonly Row[]): CatalogueSymbol[] =>
  entries.map(([name, description]) => ({ name, description, category, sub }));

/** Well-known symbols, which the user can browse while no account is connected. */
export const SYMBOL_CATALOGUE: readonly CatalogueSymbol[] = [
  ...rows("Forex", "Majors", [
    ["EURUSD", "Euro / US-Dollar"],
    ["GBPUSD", "Britisches Pfund / US-Dollar"],
    ["USDJPY", "US-Dollar / Japanischer Yen"],
    ["USDCHF", "US-Dollar / Schweizer Franken"],
    ["AUDUSD", "Australischer Dollar / US-Dollar"],
    ["USDCAD", "US-Dollar / Kanadischer Dollar"],
    ["NZDUSD", "Neuseeland-Dollar / US-Dollar"],
  ]),
  ...rows("Forex", "Minors", [
    ["EURGBP", "Euro / Britisches Pfund"],
    ["EURJPY", "Euro / Japanischer Yen"],
    ["GBPJPY", "Britisches Pfund / Japanischer Yen"],
    ["EURCHF", "Euro / Schweizer Franken"],
    ["AUDNZD", "Australischer Dollar / NZ-Dollar"],
  ]),
  ...rows("Metalle", "", [
    ["XAUUSD", "Gold / US-Dollar"],
    ["XAGUSD", "Silber / US-Dollar"],
  ]),
  ...rows("Indizes", "", [
    ["US30", "Dow Jones 30"],
    ["NAS100", "Nasdaq 100"],
    ["SPX500", "S&P 500"],
    ["DAX40", "DAX 40 (Deutschland)"],
    ["UK100", "FTSE 100 (UK)"],
    ["JP225", "Nikkei 225 (Japan)"],
  ]),
  ...rows("Krypto", "", [
    ["BTCUSD", "Bitcoin / US-Dollar"],
    ["ETHUSD", "Ethereum / US-Dollar"],
    ["SOLUSD", "Solana / US-Dollar"],
    ["XRPUSD", "Ripple / US-Dollar"],
    ["DOGEUSD", "Dogecoin / US-Dollar"],
    ["LTCUSD", "Litecoin / US-Dollar"],
  ]),
  ...rows("Rohstoffe", "", [
    ["USOIL", "WTI Rohöl"],
    ["UKOIL", "Brent Rohöl"],
    ["NATGAS", "Erdgas"],
  ]),
];

export interface CatalogueCategory {
  category: string;
  count: number;
  subs: { sub: string; items: CatalogueSymbol[] }[];
}

/** Groups the symbols by category and sub-category, both sorted by name. The symbols of a group keep their order. */
export function groupSymbolCatalogue(symbols: readonly CatalogueSymbol[]): CatalogueCategory[] {
  const categories = new Map<string, Map<string, CatalogueSymbol[]>>();
  for (const symbol of symbols) {
    const subs = entryOf(categories, symbol.category, () => new Map<string, CatalogueSymbol[]>());
    entryOf(subs, symbol.sub ?? "", () => []).push(symbol);
  }
  return sortedByName(categories).map(([category, subs]) => ({
    category,
    count: [...subs.values()].reduce((count, items) => count + items.length, 0),
    subs: sortedByName(subs).map(([sub, items]) => ({ sub, items })),
  }));
}

function entryOf<V>(map: Map<string, V>, key: string, make: () => V): V {
  const value = map.get(key) ?? make();
  map.set(key, value);
  return value;
}

const { compare } = new Intl.Collator();

function sortedByName<V>(map: Map<string, V>): [string, V][] {
  return [...map].sort(([a], [b]) => compare(a, b));
}
