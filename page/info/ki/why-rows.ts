import { marketDigits } from "../../feeds/use-known-accounts";
import type { Lookup } from "../../texts";
import { formatShortDateTime } from "../../texts/times";
import { formatPercent, formatPrice } from "../../ui";
import type { KiDecision, KiPosition, KiReasons } from "./ki-types";

export type WhyRow = readonly [label: string, value: string];

const NONE = "—";
const RECENT = 8;

const orNone = (value: string | number | null | undefined, unit = ""): string =>
  value === null || value === undefined ? NONE : `${value}${unit}`;

/** Returns the figures on which the AI trader based its decision to open the position. */
export function aiWhyFigureRows(
  t: Lookup,
  warum: KiReasons | null | undefined,
  { symbol, entryPreis, sl }: Pick<KiPosition, "symbol" | "entryPreis" | "sl">,
): WhyRow[] {
  const figures = warum?.kennzahlen ?? {};
  const { sessionOffen, newsSperreBis, kurs } = figures;
  const stop = entryPreis && entryPreis > 0 && sl ? (Math.abs(entryPreis - sl) / entryPreis) * 100 : null;
  return [
    [t("kiWarum.vertrauen"), orNone(warum?.vertrauen, " %")],
    [t("kiWarum.trendKombi"), trendText(t, figures.trend)],
    [t("kiWarum.trendD1"), trendText(t, figures.trendD1)],
    [t("kiWarum.trendH4"), trendText(t, figures.trendH4)],
    [t("kiWarum.atrMinSl"), formatPercent(figures.atrMinSlPct, 2)],
    ...(stop === null ? [] : [[t("kiWarum.slAbstand"), formatPercent(stop, 2)] as const]),
    [t("kiWarum.session"), choice(sessionOffen, t("kiWarum.sessionOffen"), t("kiWarum.sessionZu"))],
    [
      t("kiWarum.newsSperre"),
      newsSperreBis ? t("kiWarum.newsSperreBis", { zeit: timeOrText(newsSperreBis) }) : t("kiWarum.keine"),
    ],
    [t("kiWarum.kursBeiEntscheidung"), formatPrice(kurs, marketDigits(symbol, kurs))],
    [t("kiWarum.levelAnzahl"), formatPrice(figures.levelAnzahl, 0)],
    [t("kiWarum.taktArt"), warum?.taktArt === "news" ? t("kiWarum.taktNews") : orNone(warum?.taktArt)],
  ];
}

/** Returns the rules that the AI trader had to follow when it opened the position. */
export function aiWhyRuleRows(t: Lookup, warum: KiReasons | null | undefined): WhyRow[] {
  const { richtungsFilter, hedgeErlaubt, newsHandel, minVertrauen, atrFaktor } = warum?.regeln ?? {};
  const yesNo = (value: boolean | null | undefined) => choice(value, t("kiWarum.ja"), t("kiWarum.nein"));
  return [
    [t("kiWarum.richtungsFilter"), richtungsFilter === "mit_trend" ? t("kiWarum.mitTrend") : orNone(richtungsFilter)],
    [t("kiWarum.hedgeErlaubt"), yesNo(hedgeErlaubt)],
    [t("kiWarum.newsHandel"), yesNo(newsHandel)],
    [t("kiWarum.minVertrauen"), orNone(minVertrauen, " %")],
    [t("kiWarum.atrFaktor"), orNone(atrFaktor, " × ATR14(H1)")],
  ];
}

export type SymbolDecision = NonNullable<KiDecision["eintraege"]>[number] & Pick<KiDecision, "zeitIso">;

/** Returns the newest decisions about a symbol. `decisions` must begin with the newest one. */
export function recentDecisionsForSymbol(decisions: readonly KiDecision[], symbol: string): SymbolDecision[] {
  return decisions
    .flatMap(({ zeitIso, eintraege }) => {
      const entry = Array.isArray(eintraege) ? eintraege.find((one) => one?.symbol === symbol) : undefined;
      return entry ? { ...entry, ...(zeitIso && { zeitIso }) } : [];
    })
    .slice(0, RECENT);
}

const TREND_KEYS: Readonly<Record<string, string>> = { auf: "trendAuf", ab: "trendAb", seitwaerts: "trendSeitwaerts" };

const trendText = (t: Lookup, word: string | null | undefined): string =>
  t(`kiWarum.${(word && Object.hasOwn(TREND_KEYS, word) && TREND_KEYS[word]) || "unbekannt"}`);

const choice = (value: boolean | null | undefined, yes: string, no: string): string =>
  value == null ? NONE : value ? yes : no;

const timeOrText = (text: string): string => {
  const time = formatShortDateTime(text);
  return time === NONE ? text : time;
};
