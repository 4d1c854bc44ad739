import { useIsMarketClosed } from "../state/price-freshness/market-rests";
import { computePriceFreshness, type PriceFreshness } from "../state/price-freshness/price-freshness";
import { useFreshnessClock } from "../state/price-freshness/price-freshness-clock";
import { ageText, freshnessTexts, readsEnglish } from "../state/price-freshness/price-freshness-texts";
import { currentLanguage, useT } from "../texts";
import { classes } from "../ui";
import styles from "./PriceFreshness.module.css";

export interface FreshnessTextProps {
  anzeige: PriceFreshness;
  englisch: boolean;
}

export function FreshnessText({ anzeige, englisch }: FreshnessTextProps) {
  const { kurz, detail } = freshnessTexts(anzeige, englisch);
  const age = ageText(anzeige.alterS);
  return (
    <span className={classes(styles.text, styles[anzeige.zustand])} data-tooltip={detail}>
      {age ? `${kurz} · ${age}` : kurz}
    </span>
  );
}

export interface PriceFreshnessBadgeProps {
  connectionId: string;
  symbol: string;
  /** The state of the chart's own price stream. Default: "live". */
  streamStatus?: "live" | "stale" | "dead";
}

/**
 * Shows how current a chart's prices are. If the server reports "fresh" or "closed", this is shown only if the data on
 * this computer confirm it.
 */
export function PriceFreshnessBadge({ connectionId, symbol, streamStatus = "live" }: PriceFreshnessBadgeProps) {
  const { snapshot, jetzt, offline } = useFreshnessClock();
  const freshness = computePriceFreshness(snapshot, connectionId, symbol, jetzt, offline);
  const rests = useIsMarketClosed(connectionId, symbol);
  const doubted = freshness.zustand === "markt_zu" ? !rests : freshness.zustand === "frisch" && streamStatus !== "live";
  return <FreshnessText anzeige={doubted ? UNCONFIRMED_STREAM : freshness} englisch={useReadsEnglish()} />;
}

const UNCONFIRMED_STREAM: PriceFreshness = {
  zustand: "unbekannt",
  alterS: null,
  grund: "chart_stream_unbestaetigt",
  standS: null,
};

/**
 * Returns true if the user's language is English. The texts about the age of prices exist only in English and German,
 * so users of every other language see them in German. Renders the component again when the language changes.
 */
export function useReadsEnglish(): boolean {
  useT();
  return readsEnglish(currentLanguage());
}
