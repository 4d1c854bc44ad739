import { finiteOrNull, powerOfTenth } from "../../numbers";
import type { BrokerSymbol } from "../../types";

/** What a symbol stands for, whichever broker or exchange lists it. `kind` and `quote` are null if unknown. */
export interface Instrument {
  /** The terminal's name for the market: XAUUSD for GOLD.m. Gold in another currency is another market. */
  own: string;
  kind: "forex" | "metal" | "index" | "energy" | "coin" | null;
  /** What is traded against the dollar: BTC for BTCUSD, EUR for EURUSD. Null if `own` doesn't end in USD, like US30. */
  coin: string | null;
  quote: string | null;
  /** The number of decimals of a price. If the account doesn't tell it, the usual number for this kind of market. */
  digits: number;
  pip: number;
  /**
   * The size of one lot. Null if some brokers use larger lots for this market, because an order that is calculated with
   * the usual size could then lose more than the user wants to risk. Also null if the name says that lots are smaller.
   */
  lot: UsualLot | null;
}

export interface UsualLot {
  units: number;
  /** The currency of the symbol's prices. */
  currency: string;
}

interface Market extends Pick<Instrument, "own" | "kind" | "quote"> {
  /** Only set if the number of decimals doesn't tell the size of a pip. */
  pip?: number;
  /** The units in one lot. Missing for markets where some brokers use larger lots, such as indices and coins. */
  units?: number;
}

type Row = readonly [
  kind: Instrument["kind"],
  own: string,
  quote: string | null,
  /** Other names that brokers use, separated by spaces. Leave out the suffixes in `ADDED`: "GOLD" also finds GOLDm. */
  names: string,
  more?: Pick<Market, "pip" | "units">,
];

const CATALOGUE: readonly Row[] = [
  ["metal", "XAUUSD", "USD", "XAU GOLD", { units: 100 }],
  ["metal", "XAGUSD", "USD", "XAG SILVER", { units: 5000 }],
  ["metal", "XPTUSD", "USD", "XPT PLATINUM"],
  ["metal", "XPDUSD", "USD", "XPD PALLADIUM"],
  ["metal", "XCUUSD", "USD", "XCU COPPER"],
  ["metal", "XALUSD", "USD", "XAL ALUMINIUM ALUMINUM"],
  ["metal", "XNIUSD", "USD", "XNI NICKEL"],
  ["metal", "XZNUSD", "USD", "XZN ZINC"],
  ["metal", "XPBUSD", "USD", "XPB"],
  ["energy", "USOIL", "USD", "OIL WTI XTI WTICO CLOIL CRUDE CRUDOIL USCRUDE LIGHTCRUDE SPOTCRUDE", { units: 1000 }],
  ["energy", "UKOIL", "USD", "BRENT BRENTOIL UKBRENT XBR BCO", { units: 1000 }],
  ["energy", "NATGAS", "USD", "NGAS XNG NG", { pip: 0.001 }],
  ["index", "US30", "USD", "USA30 U30USD DJ30 DJI30 DJI WS30 WALLSTREET30 WALLST30 DOWJONES DOW30"],
  ["index", "NAS100", "USD", "US100 USTEC USTECH USTECH100 USATEC NDX NDX100 NASDAQ NASDAQ100 NQ100 UT100 TECH100 NSX"],
  ["index", "SPX500", "USD", "US500 USA500 SP500 SPX"],
  ["index", "US2000", "USD", "RUSSELL2000 USSC2000"],
  ["index", "DAX40", "EUR", "DAX DAX30 DE40 DE30 DEU40 D30EUR GER40 GER30 GERMANY40 GDAXI FDAX"],
  ["index", "EU50", "EUR", "STOXX50 EUSTX50 ESTX50 ESX50 EURO50 E50EUR EUROSTOXX50"],
  ["index", "FRA40", "EUR", "FR40 CAC40 F40"],
  ["index", "ESP35", "EUR", "ES35"],
  ["index", "ITA40", "EUR", "IT40"],
  ["index", "NETH25", "EUR", "NL25"],
  ["index", "UK100", "GBP", "FTSE100 FTSE UKX 100GBP"],
  ["index", "JP225", "JPY", "JPN225 JAP225 NIKKEI NIKKEI225 NI225 N225 225JPY"],
  ["index", "AUS200", "AUD", "AU200"],
  ["index", "SWI20", "CHF", "CH20 SMI"],
  ["index", "HK50", null, "HK33 HSI HKIND"],
  ["index", "CHINA50", null, "CN50 CHA50"],
  ["index", "CHINAH", null, "CHINAH"],
  ["coin", "BTCUSD", "USD", "BTC XBT BITCOIN", { pip: 1 }],
  ["coin", "ETHUSD", "USD", "ETH ETHEREUM", { pip: 1 }],
  ["coin", "SOLUSD", "USD", "SOL", { pip: 1 }],
  ["coin", "LTCUSD", "USD", "LTC", { pip: 1 }],
  ["coin", "BCHUSD", "USD", "BCH", { pip: 1 }],
  ["coin", "BNBUSD", "USD", "BNB", { pip: 1 }],
  // SPXUSDT isn't the index SPX, but a coin on exchanges.
  ["coin", "SPXUSD", "USD", "SPXUSDT"],
];

const MARKETS: ReadonlyMap<string, Market> = new Map(
  CATALOGUE.flatMap(([kind, own, quote, names, more]) => {
    const market = { own, kind, quote, ...more };
    return [own, ...names.split(" ")].map((name) => [name, market]);
  }),
);

const CURRENCIES = "EUR|GBP|USD|JPY|CHF|AUD|NZD|CAD|SEK|NOK|DKK|PLN|CZK|HUF|SGD|HKD|CNH|MXN|ZAR|TRY|THB";
const CURRENCY = new RegExp(`^(${CURRENCIES})$`);
const FOREX = new RegExp(`^(${CURRENCIES})(?!\\1)(${CURRENCIES})`);
/**
 * Matches names that end in a currency, in a suffix for futures, or in both, as in XAUEUR, BTCPERP and BTCUSDTPERP.
 * Exchanges write USDT or USDC for USD.
 */
const QUOTED = new RegExp(`^(.{1,15}?)(?:USD[TC]?(?:PERP|SWAP|P)?|PERP|SWAP|(${CURRENCIES}))$`);
const ANY_INDEX = /^[A-Z]{2,5}[1-9]\d{1,3}$/;
/** Suffixes that some brokers add to the names of their symbols, as in EURUSDm, US30Cash and XAUUSD-24. */
const ADDED = /(M|C|I|R|PRO|FS|FT|CASH|MICRO|MINI|ECN|RAW|STD|24)$/;
const OF_SHARES = /\.(US|NAS|NYSE|OQ|DE)$/;
/** Matches names such as GOLDmicro. One lot of them is smaller than usual, and how much smaller depends on the broker. */
const OF_SMALL_LOTS = /(micro|mini)(?![a-z])/i;

const known = new Map<string, Instrument>();

/** Describes a symbol by its name. What the account's own `record` says counts more than the name. */
export function instrumentOf(symbol: string, record: Partial<BrokerSymbol> | null = null): Instrument {
  if (record) return described(symbol, record);
  const instrument = known.get(symbol) ?? described(symbol, {});
  known.set(symbol, instrument);
  return instrument;
}

/** Returns a typed name as the accounts' lists write it: EURUSD for "eur/usd", and BTCUSD for "btc usdt". */
export const listedName = (typed: string): string =>
  typed
    .toUpperCase()
    .replace(/(?<=\w)[ /-]/g, "")
    .replace(/(?<=\w)USDT$/, "USD");

/** Returns true for XAUUSD and GOLD, but not for GOLDmicro or XAUUSD.m, which can be special products. */
export const isUsualName = (name: string): boolean => MARKETS.has(name) || instrumentOf(name).own === name;

/** Returns true if both names mean the same market. Orders must still use the exact name from the account's list. */
export const isSameMarket = (one: string, other: string): boolean => instrumentOf(one).own === instrumentOf(other).own;

/**
 * Returns the name under which favourites and alerts store a symbol. The server accepts no special characters, so a
 * symbol such as XAUUSD+ is stored under the terminal's name for its market, which finds the symbol at every account.
 */
export const storedNameOf = (symbol: string): string => (/^[\w./-]*$/.test(symbol) ? symbol : instrumentOf(symbol).own);

function described(symbol: string, { path = "", profit = "", digits: told }: Partial<BrokerSymbol>): Instrument {
  const isShare = /share|stock|equit/i.test(path) && !/ind/i.test(path);
  const named = isShare ? unknown(symbol) : marketOf(symbol);
  const { pip, units, ...market } = profit ? countedIn(profit, named) : named;
  const { own, kind, quote } = market;
  const digits = finiteOrNull(told) ?? (/(JPY|HUF|THB|CZK)$/.test(own) ? 3 : kind === "forex" ? 5 : 2);
  // With three or five decimals, the last decimal is a tenth of a pip.
  const byDigits = powerOfTenth(digits >= 3 && digits % 2 === 1 ? digits - 1 : digits);
  return {
    ...market,
    coin: own.endsWith("USD") ? own.slice(0, -"USD".length) : null,
    digits,
    pip: Math.max(powerOfTenth(digits), pip ?? (kind === "index" ? 1 : byDigits)),
    lot: units && quote && !OF_SMALL_LOTS.test(symbol) ? { units, currency: quote } : null,
  };
}

function marketOf(symbol: string): Market {
  const plain = plainName(symbol);
  if (OF_SHARES.test(plain)) return unknown(symbol);
  // Try the whole name first, because in EUR_USD, the first part alone isn't a market. Then try only the part before
  // the first special character, as needed for US30.IDX. Try each of them also without a suffix that the broker has
  // added.
  const names = [plain.replace(/[^A-Z0-9]/g, ""), /^[A-Z0-9]*/.exec(plain)?.[0] ?? ""].flatMap((name) => [
    name,
    name.replace(ADDED, ""),
  ]);
  for (const name of names) {
    const market = listed(name);
    if (market) return market;
  }
  for (const name of names) {
    const [, coin, currency] = QUOTED.exec(name) ?? [];
    if (coin && !currency) return { own: `${coin}USD`, kind: null, quote: "USD" };
  }
  return unknown(symbol);
}

function listed(name: string): Market | undefined {
  const [, base, quote] = FOREX.exec(name) ?? [];
  if (base && quote) return { own: base + quote, kind: "forex", quote, units: 100_000 };
  const [, root = name, currency = "USD"] = QUOTED.exec(name) ?? [];
  const market = MARKETS.get(name);
  if (market) return market;
  const counted = MARKETS.get(root);
  if (counted) return countedIn(currency, counted);
  return ANY_INDEX.test(root) ? { own: name, kind: "index", quote: null } : undefined;
}

/**
 * Returns `market` with prices in `currency`. This also changes the market's name `own`: gold in euros is XAUEUR.
 * Exceptions: an index keeps its name, because it is measured in points. Any market keeps its name if its prices are in
 * cents.
 */
function countedIn(currency: string, market: Market): Market {
  const quote = currency.replace(/^USD[TC]$/, "USD");
  if (market.quote === quote) return market;
  const isPriced = market.quote !== null && market.kind !== "index" && CURRENCY.test(quote);
  return { ...market, own: isPriced ? market.own.replace(/USD$/, "") + quote : market.own, quote };
}

const unknown = (symbol: string): Market => {
  const [, name, added = ""] = /^([A-Z0-9]+)[^A-Z0-9]+(.*)$/.exec(plainName(symbol)) ?? [];
  const own = name && (added === "" || added.replace(ADDED, "") === "") ? name : plainName(symbol);
  return { own, kind: null, quote: null };
};

/**
 * Removes what some brokers add to a name, as in EUR/USD, #US30 and mEURUSD. Returns the name in upper case. Some coins
 * have Chinese names, which must stay. Otherwise, all these coins would have the same name: USD.
 */
const plainName = (symbol: string): string =>
  symbol
    .replace(/^([^\p{L}\p{N}]+|[a-z](?=[A-Z]{3}))/u, "")
    .toUpperCase()
    .replace("/", "");
