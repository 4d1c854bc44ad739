import { expect, test } from "vitest";
import { readWhaleFeed } from "../whale-data";
import { whaleMarkers } from "./whale-markers";

const MINUTE = 60_000;
const at = (minute: number) => new Date(minute * MINUTE + 900).toISOString();
const cluster = (usd: number, wallets: number, minute = 5) => ({
  coin: "BTC",
  seite: "kauf",
  usd,
  anzahl: 4,
  von: at(1),
  bis: at(minute),
  adressen: Array(wallets).fill("0x"),
});
const trade = (usd: number, minute = 6) => ({
  coin: "BTC",
  seite: "verkauf",
  usd,
  zeit: at(minute),
  adresse: "0x",
  preis: 1,
});
const feedOf = (ballungen: unknown[], trades: unknown[]) => readWhaleFeed({ ballungen, trades, positionen: [] });
const BARS = [{ time: 120 }, { time: 180 }];

test("at most sixty markers are shown: ten clusters, and the largest trades", () => {
  const clusters = Array.from({ length: 12 }, () => cluster(1_900_000, 5));
  const trades = Array.from({ length: 80 }, (_, number) => trade(499 + number * 1000));
  const shown = whaleMarkers(feedOf(clusters, trades), "alle", BARS);
  expect(shown.map(({ shape }) => shape)).toEqual([...Array(10).fill("circle"), ...Array(50).fill("arrowDown")]);
  expect(shown.at(-1)?.text).toBe("30.5k");
  expect(whaleMarkers(feedOf(clusters, trades), "ballungen", BARS)).toHaveLength(10);
  expect(whaleMarkers(feedOf([], trades), "1m", BARS)).toEqual([]);
  expect(whaleMarkers(feedOf(clusters, trades), "aus", BARS)).toEqual([]);
});

test.each([
  [2_400_000, 3, 2, "4× 2.4M · 3A"],
  [2_400_000, 2, 1.5, "4× 2.4M · 2A"],
  [5_000_000, 1, 2, "4× 5M · 1A"],
  [1_900_000, 9, 1, undefined],
])("a cluster of %i dollars by %i wallets has the size %d", (usd, wallets, size, text) => {
  const [marker] = whaleMarkers(feedOf([cluster(usd, wallets)], []), "1m", BARS);
  expect(marker).toMatchObject({ time: 300, position: "belowBar", size });
  expect(marker?.text).toBe(text);
});

test("trades without a valid time or amount and trades before the first candle are skipped", () => {
  const trades = [trade(2e6), { ...trade(2e6), zeit: "soon" }, trade(2e6, 1), { ...trade(2e6), usd: "2" }, null];
  expect(whaleMarkers(feedOf([], trades), "1m", BARS)).toHaveLength(1);
  expect(() => readWhaleFeed({ trades })).toThrow();
});
