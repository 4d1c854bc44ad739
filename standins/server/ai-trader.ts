import type { PriceProcess } from "../market";
import { isoTime } from "./routes";

const HOUR = 3_600_000;
const SYMBOLS = ["XAUUSD", "BTCUSD", "NAS100"];

interface Entry {
  symbol: string;
  side: "long" | "short";
  size: number;
  hours: number;
  stop: number;
  target: number;
  reason: string;
}

const ENTRIES: Entry[] = [
  {
    symbol: "XAUUSD",
    side: "long",
    size: 0.2,
    hours: 9,
    stop: 0.008,
    target: 0.016,
    reason: "Aufwärtstrend in D1 und H4, Rücklauf an die Unterstützung beendet.",
  },
  {
    symbol: "BTCUSD",
    side: "short",
    size: 0.05,
    hours: 4,
    stop: 0.02,
    target: 0.035,
    reason: "Ausbruchsversuch gescheitert, Käufer ziehen Gebote zurück.",
  },
];

/** Returns the state of the server's AI trader: a paper account whose positions follow the market's prices. */
export function aiTraderStatus(market: PriceProcess, now: number) {
  // The positions change only once a day, so that the user has time to read their reasons.
  const day = Math.floor(now / (24 * HOUR)) * 24 * HOUR;
  const last = (symbol: string, at?: number) => market.quote(symbol, at)?.last ?? 0;
  const positions = ENTRIES.map(({ symbol, side, size, hours, stop, target, reason }, index) => {
    const openedAt = day - hours * HOUR;
    const opened = isoTime(openedAt);
    const entry = last(symbol, openedAt);
    const direction = side === "long" ? 1 : -1;
    const level = (share: number) => Number((entry * (1 + direction * share)).toFixed(2));
    return {
      id: `ki-${day / (24 * HOUR)}-${index}`,
      symbol,
      richtung: side,
      menge: size,
      entryPreis: entry,
      sl: level(-stop),
      tp: level(target),
      begruendung: reason,
      eroeffnetIso: opened,
      modus: "papier",
      datenQuelle: "server",
      warum: {
        zeitIso: opened,
        slot: opened.slice(11, 16),
        begruendung: reason,
        lage: "Ruhiger Markt ohne nahe Termine, Volumen durchschnittlich.",
        vertrauen: 68 + index * 5,
        taktArt: "regulaer",
        kennzahlen: {
          trend: side === "long" ? "auf" : "ab",
          trendD1: side === "long" ? "auf" : "seitwaerts",
          trendH4: side === "long" ? "auf" : "ab",
          atrMinSlPct: 0.62,
          sessionOffen: true,
          newsSperreBis: null,
          kurs: entry,
          levelAnzahl: 7,
          marktHinweis: null,
        },
        regeln: {
          richtungsFilter: "mit_trend",
          hedgeErlaubt: false,
          newsHandel: false,
          minVertrauen: 60,
          atrFaktor: 1.5,
        },
      },
    };
  });
  const profit = positions.reduce(
    (sum, { symbol, richtung, menge, entryPreis }) =>
      sum + (last(symbol) - entryPreis) * menge * (richtung === "long" ? 1 : -1),
    0,
  );
  return {
    aktiv: true,
    konto: { modus: "papier", symbole: SYMBOLS },
    startEquity: 10_000,
    equity: Number((10_640 + profit).toFixed(2)),
    kurse: Object.fromEntries(SYMBOLS.map((symbol) => [symbol, { kurs: last(symbol), alterSek: 1 }])),
    quellen: {},
    positionen: positions,
    limits: [],
    geschlossen7T: [],
    letzteEntscheidung: { lage: positions[1]?.warum.lage },
    entscheidungen: positions.toReversed().map(({ symbol, richtung, warum }) => ({
      zeitIso: warum.zeitIso,
      slot: warum.slot,
      eintraege: [
        { symbol, aktion: "eroeffnen", richtung, vertrauen: warum.vertrauen, begruendung: warum.begruendung },
        ...SYMBOLS.filter((other) => other !== symbol).map((other) => ({
          symbol: other,
          aktion: "halten",
          richtung: null,
          vertrauen: 50,
          begruendung: "Kein klares Signal.",
        })),
      ],
    })),
    befehle: [],
    standIso: isoTime(now),
    scanner: {
      modus: "beobachten",
      top: 3,
      minScore: 60,
      slot: null,
      kandidaten: ["BTC", "ETH", "SOL", "XRP", "LINK"].map((coin, index) => ({
        symbol: `${coin}USD`,
        paar: `${coin}USDT`,
        klasse: "krypto",
        score: 78 - index * 7,
        richtung: index % 2 ? "short" : "long",
        rang: index + 1,
        handelbar: index < 3,
      })),
    },
  };
}
