import { expect, test } from "vitest";
import { pipSize, usualLot } from "./symbol-maths";

/** By pip and digits: what brokers call their symbols. */
const NAMES: readonly (readonly [pip: number, digits: number, names: string])[] = [
  [
    0.0001,
    5,
    "EURUSD EURUSD.m EURUSD.pro EURUSD_i EURUSDm EURUSDpro EURUSD+ EURUSD-ECN EUR/USD eurusd .EURUSD mEURUSD #EURUSD GBPUSD",
  ],
  [0.0001, 5, "USDCHF USDCAD AUDNZD USDMXN USDZAR USDTRY USDCNH USDSEK EURPLN SEKNOK"],
  [0.0001, 4, "EURUSD USDCHF"],
  [0.01, 3, "USDJPY USDJPY.m USD/JPY #USDJPY EURJPY GBPJPY.r USDHUF EURHUF USDTHB SGDJPY"],
  [
    0.01,
    2,
    "XAUUSD XAUUSD.m XAU/USD XAUUSD-24 GOLD GOLD.m GOLDm GOLD# #GOLD GOLDmicro GOLD.cash .XAUUSD Gold GOLDUSD XAUEUR",
  ],
  [0.01, 3, "XAUUSD GOLD XAGUSD SILVER SILVER.m #SILVER"],
  [0.1, 1, "XAUUSD GOLD"],
  [0.01, 2, "XPTUSD PLATINUM PALLADIUM XCUUSD COPPER COFFEE SUGAR WHEAT CORN"],
  [0.01, 2, "USOIL WTI USOIL.cash XTIUSD CL-OIL CRUDE #USOIL OIL LIGHTCRUDE UKOIL BRENT XBRUSD #BRENT BCOUSD"],
  [0.001, 3, "NATGAS NGAS XNGUSD NG NGASm NATGASUSD"],
  [
    1,
    2,
    "US30 US30.cash #US30 US30m US30_i .US30 .US30Cash DJ30 WS30 WALLSTREET30 WALLST30 DJI DOWJONES DOW30 [DJI30] _US30",
  ],
  [1, 2, "NAS100 US100 USTEC USTECH100 NDX NASDAQ NQ100 #NAS100 .USTECHCash UT100 TECH100 NSXUSD USATEC [NQ100]"],
  [
    1,
    2,
    "SPX500 US500 SP500 SPX #SPX500 .US500Cash S&P500 SPXUSD DAX40 DE40 GER30 DAX #GER40 GERMANY40 DE30EUR GDAXI FDAX",
  ],
  [
    1,
    2,
    "UK100 FTSE100 FTSE UKX #UK100 STOXX50 EU50 EUSTX50 EUROSTOXX50 FRA40 CAC40 ESP35 IT40 AUS200 HK50 HSI CHINA50 SWI20 US2000",
  ],
  [1, 0, "JP225 JPN225 NIKKEI NIKKEI225 225JPY JP225USD N225 #JP225"],
  [0.01, 3, "VIX DXY"],
  [0.01, 2, "AAPL AAPL.US #AAPL TSLA NVDA BMW.DE SOLV"],
  [1, 2, "BTCUSD BTCUSD.m #BTCUSD BTC/USD BTCUSDT XBTUSD Bitcoin BTCEUR ETHUSD ETHUSDm SOLUSD LTCUSD"],
  [0.0001, 5, "XRPUSD ADAUSD DOGEUSD ETHBTC"],
  [1e-8, 9, "PEPEUSD SHIBUSD 1000PEPEUSD"],
];

test.each(NAMES)("a pip is %s with %i digits of %s", (pip, digits, names) => {
  const pips = Object.fromEntries(names.split(" ").map((name) => [name, pipSize(name, digits)]));
  expect(pips).toEqual(Object.fromEntries(Object.keys(pips).map((name) => [name, pip])));
});

test("knows the usual lot of a name and its currency, and guesses neither", () => {
  const lots = {
    EURGBP: [100_000, "GBP"],
    "EUR/GBP": [100_000, "GBP"],
    "USDJPY.m": [100_000, "JPY"],
    XAUEUR: [100, "EUR"],
    XAGUSD: [5000, "USD"],
    UKOIL: [1000, "USD"],
    XTIUSD: [1000, "USD"],
  };
  for (const [name, [units, currency]] of Object.entries(lots)) expect(usualLot(name)).toEqual({ units, currency });
  for (const name of ["UK100", "JP225USD", "BTCUSD", "NATGAS", "HEATOIL", "SH0012.X"])
    expect(usualLot(name)).toBeNull();
});
