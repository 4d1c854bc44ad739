/*
 * Turns each headline into one news record per UTC day, at a minute drawn from seeded noise. The
 * whole day is returned in table order, not in order of time, and may include minutes that are
 * still to come.
 */
import { hashText, Noise } from "../../market/noise";

/**
 * The index of a row sets its noise and its id, so reordering the rows changes the times of the
 * news.
 */
const HEADLINES: [title: string, country: string | null, markets: string[], impact: "hoch" | "mittel" | "niedrig"][] = [
  ["Gold steadies as traders await US inflation data", "US", ["XAUUSD"], "mittel"],
  ["Bitcoin holds its range while spot volumes thin out", null, ["BTCUSD"], "niedrig"],
  ["Euro edges higher after German sentiment improves", "DE", ["EURUSD"], "mittel"],
  ["Oil slips on a surprise build in inventories", "US", ["USOIL", "UKOIL"], "mittel"],
  ["Tech shares lead Wall Street into the close", "US", ["NAS100", "SPX500"], "niedrig"],
  ["Yen weakens as rate expectations are pared back", "JP", ["USDJPY"], "mittel"],
  ["Central bank keeps the door open for another cut", "EU", ["EURUSD", "DAX40"], "hoch"],
  ["Funding rates cool after a wave of liquidations", null, ["BTCUSD", "ETHUSD"], "niedrig"],
];

/**
 * Also names the source in the list that `createEventDesk` sends, so records and source agree.
 */
export const NEWS_SOURCE = "Marktticker";
const DAY = 86_400_000;
const noise = new Noise(hashText("events", 1));

/** Returns the news of a day. The result is the same for each call. */
export function newsOf(day: number): Record<string, unknown>[] {
  return HEADLINES.map(([title, country, markets, impact], index) => {
    // Headlines use noise rows from 100 on. A draw of 0.25 gives minute 360, so the item appears
    // at 06:00 UTC. Whole minutes keep the seconds at zero.
    const time = day * DAY + Math.floor(noise.at(100 + index, day).uniform() * 1440) * 60_000;
    const published = new Date(time).toISOString();
    return {
      schicht: "news",
      eventId: `news-${day}-${index}`,
      zeitUtc: published,
      zeitGenau: true,
      titel: title,
      land: country,
      maerkte: markets,
      wirkung: impact,
      sourcePublishedAtUtc: published,
      receivedAtUtc: new Date(time + 20_000).toISOString(),
      quelle: NEWS_SOURCE,
      quelleUrl: null,
      quelleLizenz: null,
      verifizierung: "lizenzierte_agentur",
      version: 1,
    };
  });
}
