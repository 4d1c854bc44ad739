import type { PriceProcess } from "../../market";

const DAY = 86_400;
const seconds = (datum: string) => Date.parse(`${datum}T00:00:00Z`) / 1000;
const event = (datum: string, geschaetzt = false) => ({ t: seconds(datum), datum, geschaetzt });

const HALVINGS = ["2012-11-28", "2016-07-09", "2020-05-11", "2024-04-20"];
const ELECTIONS = ["2012-11-06", "2016-11-08", "2020-11-03", "2024-11-05"];
const GROWTH = 5.8;
/** The distance from the middle of the price channel to its edges, as a logarithm. */
const HALF_WIDTH = 0.9;

/** Returns the data of Bitcoin's four-year cycle. The halvings and elections are real, and the prices are simulated. */
export function bitcoinCycle(market: PriceProcess, now: number) {
  const today = now / 1000;
  const months = market.bars("BTCUSD", "MN", 200);
  const price = market.quote("BTCUSD")?.bid ?? 1;
  const logDays = Math.log((today - seconds("2009-01-03")) / DAY);
  // Choose the channel so that today's price is slightly above its middle.
  const a = Math.log(price) - GROWTH * logDays - 0.2;
  const mitte = Math.exp(a + GROWTH * logDays);
  const starts = HALVINGS.map(seconds);
  const zyklen = starts.flatMap((start, index) => {
    const end = starts[index + 1] ?? Number.POSITIVE_INFINITY;
    const [best] = months.filter(([time]) => time >= start && time < end).sort((one, other) => other[2] - one[2]);
    const ath = best && highOf(market, best[0]);
    return [{ laufend: end === Number.POSITIVE_INFINITY, ...(ath ? { ath } : {}) }];
  });
  const record = Math.max(price, ...zyklen.map(({ ath }) => ath?.preis ?? 0));
  return {
    halvings: [...HALVINGS.map((datum) => event(datum)), event("2028-04-17", true)],
    usWahlen: [...ELECTIONS.map((datum) => event(datum)), event("2028-11-07")],
    zyklen,
    kanal: { a, b: GROWTH, heute: { lage: (Math.log(price / mitte) / HALF_WIDTH + 1) / 2 } },
    wochen: [{ unten: mitte * Math.exp(-HALF_WIDTH), mitte, oben: mitte * Math.exp(HALF_WIDTH) }],
    aktuell: {
      tagNachHalving: Math.floor((today - (starts.findLast((time) => time <= today) ?? today)) / DAY),
      abstandAthPct: price < record ? (price / record - 1) * 100 : 0,
    },
  };
}

/** Returns the day and the price of a month's high. */
function highOf(market: PriceProcess, month: number) {
  const days = market.bars("BTCUSD", "D1", 31, (month + 30 * DAY) * 1000);
  const best = days.reduce((high, day) => (day[2] > high[2] ? day : high));
  return { datum: new Date(best[0] * 1000).toISOString().slice(0, 10), preis: best[2] };
}
