import { expect, test } from "vitest";
import { type Instrument, instrumentOf } from "./instrument";

type Row = readonly [own: string, kind: Instrument["kind"], quote: string | null, pip: number, digits: number];

/** The names that brokers and exchanges use for a market. If `own` is "", each name stands for its own market. */
const NAMES: readonly (readonly [...Row, names: string])[] = [
  [
    "EURUSD",
    "forex",
    "USD",
    0.0001,
    5,
    "EURUSD EURUSD.m EURUSD.pro EURUSD.r EURUSD_i EURUSDm EURUSDc EURUSDpro EURUSD+ EURUSD# EURUSD-ECN EUR/USD eurusd .EURUSD mEURUSD #EURUSD EURUSD.raw EURUSD.ecn EURUSDx EURUSD.a EURUSD.sd EURUSD.std EURUSDT",
  ],
  ["GBPUSD", "forex", "USD", 0.0001, 5, "GBPUSD GBPUSDm GBPUSD.c"],
  ["USDJPY", "forex", "JPY", 0.01, 3, "USDJPY USDJPY.m USDJPYm USD/JPY USDJPY_i #USDJPY USDJPY.ecn"],
  ["", "forex", "JPY", 0.01, 3, "EURJPY GBPJPY SGDJPY"],
  ["", "forex", "CHF", 0.0001, 5, "USDCHF CADCHF"],
  ["", "forex", "CAD", 0.0001, 5, "USDCAD"],
  ["", "forex", "NZD", 0.0001, 5, "AUDNZD"],
  ["", "forex", "NOK", 0.0001, 5, "USDNOK SEKNOK"],
  ["", "forex", "SEK", 0.0001, 5, "USDSEK NOKSEK"],
  ["", "forex", "MXN", 0.0001, 5, "USDMXN"],
  ["", "forex", "ZAR", 0.0001, 5, "USDZAR"],
  ["", "forex", "TRY", 0.0001, 5, "USDTRY"],
  ["", "forex", "CNH", 0.0001, 5, "USDCNH"],
  ["", "forex", "PLN", 0.0001, 5, "EURPLN"],
  ["", "forex", "THB", 0.01, 3, "USDTHB"],
  ["", "forex", "HUF", 0.01, 3, "USDHUF EURHUF"],
  ["", "forex", "CZK", 0.01, 3, "USDCZK EURCZK"],
  ["", "forex", "USD", 0.0001, 5, "AUDUSD NZDUSD"],
  [
    "XAUUSD",
    "metal",
    "USD",
    0.01,
    2,
    "XAUUSD XAUUSD.m XAUUSDm XAUUSD_i XAUUSD.pro XAU/USD XAUUSD.r XAUUSD-24 XAUUSD# GOLD GOLD.m GOLDm GOLD# #GOLD GOLDmicro GOLD.cash GOLD.fs XAUUSD.ecn .XAUUSD GOLD_i Gold GOLDUSD",
  ],
  ["XAUUSD", "metal", "USD", 0.1, 1, "XAUUSD GOLD"],
  ["XAUEUR", "metal", "EUR", 0.01, 2, "XAUEUR XAU/EUR GOLDEUR"],
  ["XAGUSD", "metal", "USD", 0.01, 3, "XAGUSD XAGUSD.m SILVER SILVER.m SILVERm #SILVER XAG/USD"],
  ["XPTUSD", "metal", "USD", 0.01, 2, "XPTUSD PLATINUM XPTUSD.m"],
  ["XPDUSD", "metal", "USD", 0.01, 2, "XPDUSD PALLADIUM"],
  ["XCUUSD", "metal", "USD", 0.01, 2, "XCUUSD COPPER"],
  ["", "metal", "USD", 0.01, 2, "XALUSD XNIUSD XZNUSD XPBUSD"],
  [
    "US30",
    "index",
    "USD",
    1,
    2,
    "US30 US30.cash #US30 US30m US30.m US30_i US30.pro US30ft US30# .US30 US30Cash .US30Cash DJ30 DJ30.r WS30 WALLSTREET30 WALLST30 U30USD US30_USD DJI DJIUSD DOWJONES DOW30 USA30 USA30.IDX US30.std [DJI30] _US30 DJ30ft WS30.m",
  ],
  [
    "NAS100",
    "index",
    "USD",
    1,
    2,
    "NAS100 NAS100ft NAS100.m US100 US100.cash USTEC USTEC.m USTECH USTECH100 NDX NDX100 NASDAQ NASDAQ100 NQ100 #NAS100 .USTECHCash .USTEC NAS100_i UT100 TECH100 US100Cash NSXUSD USATEC USTECm [NQ100]",
  ],
  [
    "SPX500",
    "index",
    "USD",
    1,
    2,
    "SPX500 US500 US500.cash SP500 SP500m SPX #SPX500 .US500Cash [SP500] S&P500 USA500 US500_i SPX500.m",
  ],
  [
    "DAX40",
    "index",
    "EUR",
    1,
    2,
    "DAX40 DE40 GER40 GER40.cash GER30 DE30 DE30.cash DAX #GER40 .DE40Cash GER40_i GERMANY40 DEU40 D30EUR DE30EUR GDAXI GER40m FDAX DE.40",
  ],
  ["UK100", "index", "GBP", 1, 2, "UK100 UK100.cash FTSE100 FTSE UKX 100GBP UK100GBP #UK100 .UK100Cash"],
  [
    "JP225",
    "index",
    "JPY",
    1,
    0,
    "JP225 JPN225 JP225.cash NIKKEI NIKKEI225 NI225 JAP225 225JPY N225 #JP225 .JP225Cash JPN225ft",
  ],
  ["JP225", "index", "USD", 1, 0, "JP225USD"],
  ["EU50", "index", "EUR", 1, 2, "STOXX50 EU50 EUSTX50 ESTX50 EU50.cash EURO50 E50EUR EUROSTOXX50 ESX50"],
  ["FRA40", "index", "EUR", 1, 2, "FRA40 FR40 CAC40 F40"],
  ["ESP35", "index", "EUR", 1, 2, "ESP35 ES35"],
  ["ITA40", "index", "EUR", 1, 2, "IT40 ITA40"],
  ["NETH25", "index", "EUR", 1, 2, "NETH25 NL25"],
  ["AUS200", "index", "AUD", 1, 2, "AUS200 AU200"],
  ["SWI20", "index", "CHF", 1, 2, "SWI20 CH20 SMI"],
  ["HK50", "index", null, 1, 2, "HK50 HSI HK33 HKIND"],
  ["CHINA50", "index", null, 1, 2, "CN50 CHINA50 CHA50"],
  ["US2000", "index", "USD", 1, 2, "US2000 RUSSELL2000 USSC2000"],
  ["", "index", null, 1, 2, "CHINAH SA40 VN30"],
  [
    "USOIL",
    "energy",
    "USD",
    0.01,
    2,
    "USOIL WTI USOIL.cash XTIUSD WTI.m CL-OIL OILUSD CRUDE CRUDOIL USOIL.m #USOIL OIL USCRUDE WTIUSD WTICOUSD USOILm LIGHTCRUDE SPOTCRUDE",
  ],
  ["UKOIL", "energy", "USD", 0.01, 2, "UKOIL BRENT XBRUSD UKOIL.cash BRENTOIL UKBRENT BRENT.m #BRENT BCOUSD"],
  ["NATGAS", "energy", "USD", 0.001, 3, "NATGAS NGAS XNGUSD NATGAS.cash NG NGASm NATGASUSD NGAS.m"],
  [
    "BTCUSD",
    "coin",
    "USD",
    1,
    2,
    "BTCUSD BTCUSD_i BTCUSD.m BTCUSDm #BTCUSD BTC/USD BTCUSDT BTCUSD.pro XBTUSD BITCOIN Bitcoin BTCUSD.cash btc-usdt BTC-USDT-SWAP BTCUSDT.P BTCPERP",
  ],
  ["BTCEUR", "coin", "EUR", 1, 2, "BTCEUR"],
  ["BTCJPY", "coin", "JPY", 1, 2, "BTCJPY"],
  ["ETHUSD", "coin", "USD", 1, 2, "ETHUSD ETHUSDT ETHUSD.m ETHEREUM ETHUSDm"],
  ["", "coin", "USD", 1, 2, "BCHUSD BNBUSD SOLUSD LTCUSD"],
  ["SPXUSD", "coin", "USD", 0.0001, 4, "SPXUSD SPXUSDT"],
  // Coins that aren't in the catalogue. They have no kind, because only their names are known.
  ["AVAXUSD", null, "USD", 0.01, 3, "AVAXUSD AVAXUSDm AVAXUSDT AVAX-USD.m"],
  ["", null, "USD", 0.0001, 5, "XRPUSD ADAUSD DOGEUSD XLMUSD TRXUSD"],
  ["", null, "USD", 0.01, 3, "LINKUSD GASUSD"],
  ["SUSD", null, "USD", 0.0001, 5, "SUSD SUSDT"],
  ["1000PEPEUSD", null, "USD", 1e-8, 9, "1000PEPEUSD 1000PEPEUSDT"],
  ["", null, "USD", 1e-8, 9, "PEPEUSD SHIBUSD BONKUSD FLOKIUSD 1INCHUSD"],
  ["", null, null, 0.0001, 5, "ETHBTC"],
  // These names could stand for a share or something else, so nothing is known about them.
  [
    "",
    null,
    null,
    0.01,
    2,
    "DOW YM ES NQ CL RTY EUR AAPL TSLA NVDA MSFT SOLV COFFEE COCOA SUGAR COTTON WHEAT CORN SOYBEAN HEATOIL SH0012",
  ],
  ["AAPL", null, null, 0.01, 2, "AAPL.m #AAPL"],
  ["", null, null, 0.01, 3, "VIX DXY USDX VOLX USDINDEX"],
];

test.each(NAMES)("%s is of kind %s in %s, with pips of %d at %i digits", (own, kind, quote, pip, digits, names) => {
  for (const name of names.split(" "))
    expect({ name, ...instrumentOf(name, { digits }) }).toMatchObject({ name, own: own || name, kind, quote, pip });
});

test("a share isn't mistaken for a market with a similar name", () => {
  for (const name of ["GOLD.US", "BRK.A", "BRK.B", "US.AAPL", "US.MSFT", "BMW.DE", "TSLA.NAS", "AMZN.OQ"])
    expect(instrumentOf(name)).toMatchObject({ own: name, kind: null, lot: null });
  expect(instrumentOf("GOLD", { path: "Stocks\\US" })).toMatchObject({ own: "GOLD", kind: null, lot: null });
});

test("the usual lot and its currency are known only for markets where no broker uses a larger lot", () => {
  const lots = {
    EURGBP: [100_000, "GBP"],
    "USDJPY.m": [100_000, "JPY"],
    XAUEUR: [100, "EUR"],
    XAGUSD: [5000, "USD"],
    UKOIL: [1000, "USD"],
    XTIUSD: [1000, "USD"],
  };
  for (const [name, [units, currency]] of Object.entries(lots))
    expect(instrumentOf(name).lot).toEqual({ units, currency });
  for (const name of ["UK100", "JP225USD", "BTCUSD", "NATGAS", "HEATOIL", "SH0012.X", "GOLDmicro", "EURUSDmini"])
    expect(instrumentOf(name).lot).toBeNull();
  expect(instrumentOf("GOLD", { profit: "EUR" })).toMatchObject({ own: "XAUEUR", lot: { currency: "EUR" } });
  expect(instrumentOf("EURUSDc", { profit: "USC" })).toMatchObject({ own: "EURUSD", lot: { currency: "USC" } });
});

test.each([
  ["BTCUSD.m", "BTC"],
  ["XRPUSD", "XRP"],
  ["SUSDT", "S"],
  ["SPXUSD", "SPX"],
  ["appusdt", "APP"],
  ["USDCUSDT", "USDC"],
  ["1000BONKUSD", "1000BONK"],
  ["1000000MOG-USDT", "1000000MOG"],
  ["BTCEUR", null],
  ["GBPUSD", "GBP"],
  ["USDJPY", null],
  ["NAS100", null],
  ["GOLD", "XAU"],
])("the coin of %s is %s", (symbol, coin) => expect(instrumentOf(symbol).coin).toBe(coin));
