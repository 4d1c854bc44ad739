import type { PriceProcess } from "../../market";
import { hashText, Noise } from "../../market/noise";
import type { Bar } from "../../types";

const LEVERAGES = [25, 50, 100];
const SOURCES = [["Binance"], ["OKX"], ["Binance", "OKX"]];
/** A position is liquidated when it has lost this share of its margin. */
const UNTIL_LIQUIDATION = 0.9;

const classOf = (usd: number) => (usd >= 2e7 ? "institutionell" : usd >= 4e6 ? "gross" : "retail");

/**
 * Returns large positions of traders. Some are estimated from the open interest, the others belong to accounts whose
 * positions are public.
 */
export function largePositionsOf(market: PriceProcess, symbol: string, hours: number, minUsd: number) {
  const noise = new Noise(hashText(symbol, market.seed));
  const bars = market.bars(symbol, "M15", hours * 4);
  const opened = bars.flatMap((bar, index) => {
    const [time, , , , close] = bar;
    if (noise.at(91, time).uniform() > 0.08) return [];
    const seite = noise.uniform() < 0.5 ? "long" : "short";
    const usd = Math.round(10 ** (5.8 + 2 * noise.uniform()));
    return [
      { seite, usd, stufe: classOf(usd), einstieg: close, time, later: bars.slice(index + 1), noise: noise.uniform() },
    ];
  });
  const wanted = opened.filter(({ usd }) => usd >= minUsd);
  return {
    geschaetzt: wanted.map(({ time, later, noise: chance, ...position }) => ({
      ...position,
      ts: time * 1000,
      quellen: SOURCES[Math.floor(chance * SOURCES.length)],
      liq: LEVERAGES.map((hebel) => {
        const preis = liquidation(position.einstieg, position.seite, hebel);
        return { hebel, preis, getroffen: reachedAt(later, preis, position.seite) };
      }),
    })),
    echt: wanted
      .filter(({ stufe }) => stufe !== "retail")
      .slice(-4)
      .map(({ time, later: _, noise: chance, ...position }) => ({
        ...position,
        seitMs: time * 1000,
        hebel: Math.ceil(chance * 20) + 2,
        liq: liquidation(position.einstieg, position.seite, Math.ceil(chance * 20) + 2),
        modus: chance < 0.5 ? "cross" : "isolated",
        adresse: `0x${hashText(String(time), market.seed).toString(16).padStart(8, "0")}…`,
      })),
  };
}

const liquidation = (entry: number, side: string, leverage: number) =>
  entry * (1 + ((side === "long" ? -1 : 1) * UNTIL_LIQUIDATION) / leverage);

function reachedAt(bars: readonly Bar[], price: number, side: string): number | null {
  const hit = bars.find(([, , high, low]) => (side === "long" ? low <= price : high >= price));
  return hit ? hit[0] * 1000 : null;
}
