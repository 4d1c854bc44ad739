/*
 * Turns tables of instruments into two constants: ASSETS, the values that move at random, and
 * LISTINGS, the instruments whose prices come from them. The market finds a listing by name and
 * then looks up the names in its `assets`, so each of those needs an entry in ASSETS. Currencies
 * are assets of their own and pairs are ratios of them, so EURJPY agrees with EURUSD and USDJPY.
 * Every other instrument has a single asset.
 */
import type { Instrument } from "../types";
import type { Exchange } from "./holidays";

/** An asset with a price of its own. An instrument's price is the value of one asset, or the ratio of two. */
export interface Asset {
  /** The present value in US dollars, or in points for an index. */
  value: number;
  /** The usual price move in a day, as a share of the value. */
  move: number;
  /** The yearly growth up to the present, as a logarithm. */
  growth: number;
  /** Another asset whose price moves this asset follows, and how strongly (0 to 1). */
  follows?: readonly [name: string, strength: number];
}

export interface Listing extends Instrument {
  /** The asset, and the asset in which its price is counted. Default for the second: US dollars. */
  assets: readonly [string, string?];
  /** The difference between ask and bid, in points. */
  spread: number;
  /**
   * For a coin, this counts coins. Each currency pair has the same number, and so has each row of
   * OTHERS.
   */
  dailyVolume: number;
  /**
   * The market divides volumes by ten to this power: with 5, a volume of 250,000 is 2.5 coins. For
   * coins, it follows from the value but stays within 0 and 5. BTC would get 6 and is held at 5,
   * PEPE would get -4 and is held at 0.
   */
  volumeDigits: number;
  sinceYear: number;
  /** Default: "none". */
  exchange?: Exchange | undefined;
}

/**
 * `perDollar` is how many units one dollar buys. ASSETS inverts it, so EUR has a value of 1.084
 * dollars and JPY one of about 0.0064. The dollar itself is missing here, because ASSETS adds it
 * separately.
 */
const CURRENCIES: Record<string, [description: string, perDollar: number, move: number]> = {
  EUR: ["Euro", 1 / 1.084, 0.0045],
  GBP: ["British Pound", 1 / 1.262, 0.005],
  JPY: ["Japanese Yen", 156.3, 0.0055],
  CHF: ["Swiss Franc", 0.907, 0.0045],
  AUD: ["Australian Dollar", 1 / 0.655, 0.006],
  NZD: ["New Zealand Dollar", 1 / 0.597, 0.006],
  CAD: ["Canadian Dollar", 1.368, 0.004],
  SEK: ["Swedish Krona", 10.52, 0.006],
  NOK: ["Norwegian Krone", 10.87, 0.0065],
  PLN: ["Polish Zloty", 3.98, 0.006],
  SGD: ["Singapore Dollar", 1.345, 0.0025],
  MXN: ["Mexican Peso", 18.4, 0.0075],
  ZAR: ["South African Rand", 18.3, 0.009],
};

/**
 * Each name must be two codes of three letters, because LISTINGS cuts it after the third. A code
 * without an asset makes the market throw an error when the pair's path is first needed.
 */
const PAIRS = [
  "EURUSD GBPUSD USDJPY USDCHF AUDUSD USDCAD NZDUSD EURGBP EURJPY GBPJPY EURCHF AUDNZD EURAUD EURCAD EURNZD GBPCHF",
  "GBPAUD GBPCAD GBPNZD AUDJPY CADJPY CHFJPY NZDJPY AUDCAD AUDCHF USDSEK USDNOK USDPLN USDSGD USDMXN USDZAR EURPLN",
]
  .join(" ")
  .split(" ");

/**
 * ASSETS and LISTINGS both read these rows by position and skip what they don't use, so a column
 * added in the middle must be added to both patterns. The spread is in points: 240 with 2 digits
 * is 2.40.
 */
type Row = [
  name: string,
  description: string,
  kind: Instrument["kind"],
  value: number,
  digits: number,
  move: number,
  growth: number,
  contractSize: number,
  spread: number,
  quoteCurrency?: string,
  exchange?: Exchange,
];

/**
 * The value is already in the quote currency, and nothing converts it: KORB.DE starts from 84.60
 * euros. For DAX40, the exchange decides only the holidays, since the calendar gives all indices
 * the same hours.
 */
const OTHERS: Row[] = [
  ["XAUUSD", "Gold / US Dollar", "metal", 2685, 2, 0.0095, 0.12, 100, 25],
  ["XAGUSD", "Silver / US Dollar", "metal", 31.2, 3, 0.018, 0.1, 5000, 22],
  ["US30", "Dow Jones 30", "index", 44200, 2, 0.0085, 0.1, 1, 240],
  ["NAS100", "Nasdaq 100", "index", 21400, 2, 0.0125, 0.15, 1, 150],
  ["SPX500", "S&P 500", "index", 5970, 2, 0.0095, 0.11, 1, 50],
  ["DAX40", "DAX 40", "index", 19900, 2, 0.01, 0.08, 1, 120, "EUR", "german"],
  ["UK100", "FTSE 100", "index", 8280, 2, 0.008, 0.03, 1, 110, "GBP"],
  ["JP225", "Nikkei 225", "index", 38900, 0, 0.012, 0.1, 1, 8, "JPY"],
  ["USOIL", "WTI Crude Oil", "energy", 71.5, 2, 0.02, 0, 1000, 3],
  ["UKOIL", "Brent Crude Oil", "energy", 75.2, 2, 0.019, 0, 1000, 3],
  ["NATGAS", "Natural Gas", "energy", 3.12, 3, 0.033, 0, 10_000, 4],
  ["KORB.DE", "Korbach Maschinenbau AG", "share", 84.6, 2, 0.014, 0.08, 1, 4, "EUR", "german"],
  ["TLRG.US", "Tallow Ridge Inc.", "share", 212.4, 2, 0.016, 0.11, 1, 3, "USD", "american"],
];

/** [coin, name, value in US dollars, decimals of the price, coins traded per day] */
const COINS: [string, string, number, number, number][] = [
  ["BTC", "Bitcoin", 95_400, 1, 24_000],
  ["ETH", "Ethereum", 3450, 2, 380_000],
  ["SOL", "Solana", 190, 2, 3_400_000],
  ["XRP", "XRP", 2.3, 4, 310_000_000],
  ["BNB", "BNB", 690, 1, 420_000],
  ["DOGE", "Dogecoin", 0.32, 5, 1_900_000_000],
  ["ADA", "Cardano", 0.91, 4, 210_000_000],
  ["AVAX", "Avalanche", 38.5, 3, 6_200_000],
  ["LINK", "Chainlink", 22.4, 3, 9_100_000],
  ["DOT", "Polkadot", 7.1, 3, 14_000_000],
  ["LTC", "Litecoin", 104, 2, 1_400_000],
  ["BCH", "Bitcoin Cash", 447, 1, 150_000],
  ["TRX", "TRON", 0.25, 5, 480_000_000],
  ["UNI", "Uniswap", 13.6, 3, 6_300_000],
  ["ATOM", "Cosmos", 6.6, 3, 8_200_000],
  ["NEAR", "NEAR Protocol", 5.2, 3, 22_000_000],
  ["APT", "Aptos", 9.2, 3, 9_900_000],
  ["ARB", "Arbitrum", 0.75, 4, 160_000_000],
  ["OP", "Optimism", 1.8, 4, 62_000_000],
  ["SUI", "Sui", 4.3, 4, 110_000_000],
  ["SEI", "Sei", 0.42, 5, 130_000_000],
  ["INJ", "Injective", 20.1, 3, 2_600_000],
  ["FIL", "Filecoin", 5.1, 3, 13_000_000],
  ["ETC", "Ethereum Classic", 26.2, 3, 3_800_000],
  ["XLM", "Stellar", 0.36, 5, 270_000_000],
  ["HBAR", "Hedera", 0.28, 5, 410_000_000],
  ["ICP", "Internet Computer", 10.4, 3, 4_700_000],
  ["AAVE", "Aave", 330, 2, 310_000],
  ["MKR", "Maker", 1540, 1, 24_000],
  ["LDO", "Lido DAO", 1.75, 4, 29_000_000],
  ["RENDER", "Render", 7.2, 3, 8_800_000],
  ["FET", "Fetch.ai", 1.3, 4, 72_000_000],
  ["GRT", "The Graph", 0.2, 5, 130_000_000],
  ["ALGO", "Algorand", 0.34, 5, 180_000_000],
  ["VET", "VeChain", 0.044, 6, 900_000_000],
  ["SAND", "The Sandbox", 0.57, 5, 88_000_000],
  ["MANA", "Decentraland", 0.47, 5, 64_000_000],
  ["AXS", "Axie Infinity", 6.1, 3, 3_200_000],
  ["CRV", "Curve DAO", 0.92, 4, 120_000_000],
  ["RUNE", "THORChain", 4.5, 3, 9_300_000],
  ["TIA", "Celestia", 4.7, 3, 18_000_000],
  ["TON", "Toncoin", 5.4, 3, 7_700_000],
  ["WLD", "Worldcoin", 2.1, 4, 69_000_000],
  ["PEPE", "Pepe", 0.0000183, 9, 38_000_000_000_000],
  ["SHIB", "Shiba Inu", 0.0000216, 9, 19_000_000_000_000],
];

/**
 * The dollar has no move and no growth, so the logarithm of its value is 0 on every day, and a
 * pair with it moves only with the other currency. Growth is counted back from a fixed present
 * day: with 0.33, the trend of BTC one year earlier is at about 72% of the present value.
 */
export const ASSETS: ReadonlyMap<string, Asset> = new Map([
  ["USD", { value: 1, move: 0, growth: 0 }],
  ...Object.entries(CURRENCIES).map(([name, [, perDollar, move]]): [string, Asset] => [
    name,
    { value: 1 / perDollar, move, growth: 0 },
  ]),
  ...OTHERS.map(([name, , kind, value, , move, growth]): [string, Asset] => {
    const isStock = kind === "index" || kind === "share";
    // SPX500 must not follow itself, or levelsOf would call itself without end. A leader needs its
    // own entry in ASSETS.
    const leader = isStock && name !== "SPX500" ? "SPX500" : { XAGUSD: "XAUUSD", UKOIL: "USOIL" }[name];
    // With a leader, createLevels cuts the asset's own random move to 60% and adds the leader's
    // deviation times 0.85. XAGUSD keeps 0.018 * 0.6 = 0.0108 a day of its own.
    return [name, { value, move, growth, follows: leader ? [leader, 0.85] : undefined }];
  }),
  ...COINS.map(([name, , value]): [string, Asset] => [
    name,
    name === "BTC"
      ? { value, move: 0.024, growth: 0.33 }
      : { value, move: name === "ETH" ? 0.031 : 0.042, growth: 0.15, follows: ["BTC", 0.9] },
  ]),
]);

/**
 * The spread of a coin is 0.012% of its value in points, rounded up so that it is at least 1. BTC
 * has 95,400 * 0.00012 * 10 = 114.48, so 115 points or 11.5 dollars. Names must be in upper case,
 * because the market changes a requested name to upper case before it looks it up.
 */
export const LISTINGS: readonly Listing[] = [
  ...PAIRS.map((name): Listing => {
    const [base, quote] = [name.slice(0, 3), name.slice(3)];
    // Prices in yen are over 100 times larger, so with two digits fewer a point is still a similar
    // share of the price.
    const digits = quote === "JPY" ? 3 : 5;
    const describe = (currency: string) => CURRENCIES[currency]?.[0] ?? "US Dollar";
    return {
      name,
      description: `${describe(base)} / ${describe(quote)}`,
      kind: "forex",
      digits,
      point: 10 ** -digits,
      contractSize: 100_000,
      quoteCurrency: quote,
      assets: [base, quote],
      spread: { EURUSD: 8, USDJPY: 10, GBPUSD: 11, USDMXN: 450, USDZAR: 900, USDSEK: 320, USDNOK: 340 }[name] ?? 17,
      dailyVolume: 90_000,
      volumeDigits: 0,
      sinceYear: 2008,
    };
  }),
  ...OTHERS.map(
    ([name, description, kind, , digits, , , contractSize, spread, quoteCurrency = "USD", exchange]): Listing => ({
      name,
      description,
      kind,
      digits,
      point: 10 ** -digits,
      contractSize,
      quoteCurrency,
      assets: [name],
      spread,
      dailyVolume: 140_000,
      volumeDigits: 0,
      sinceYear: 2010,
      exchange,
    }),
  ),
  ...COINS.map(
    ([coin, description, value, digits, dailyVolume]): Listing => ({
      name: `${coin}USD`,
      description: `${description} / US Dollar`,
      kind: "crypto",
      digits,
      point: 10 ** -digits,
      contractSize: 1,
      quoteCurrency: "USD",
      assets: [coin],
      spread: Math.ceil(value * 0.00012 * 10 ** digits),
      dailyVolume,
      // Choose the digits so that the smallest amount is worth about a cent.
      volumeDigits: Math.max(0, Math.min(5, Math.round(Math.log10(value)) + 1)),
      sinceYear: coin === "BTC" || coin === "ETH" ? 2017 : 2020,
    }),
  ),
];
