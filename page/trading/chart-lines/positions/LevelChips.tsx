import { ArrowDown, ArrowUp, Dot } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import type { ChartOverlayProps } from "../../../chart/contract";
import { quietly } from "../../../chart/kit";
import { type Lookup, useT } from "../../../texts";
import { classes } from "../../../ui";
import styles from "./LevelChips.module.css";
import type { LevelChip } from "./position-lines";

interface Props {
  chart: ChartOverlayProps;
  levels: readonly LevelChip[];
}

const PLACES = { above: ArrowUp, below: ArrowDown, inView: Dot } as const;
type Place = keyof typeof PLACES;

/**
 * Shows a button for each liquidation and break-even price, with an arrow if the price is above or below the visible
 * range. A click switches on the automatic scaling of the price axis.
 */
export function LevelChips({ chart, levels }: Props) {
  const t = useT();
  const places = usePlaces(chart, levels);
  const fitAxis = () => quietly(() => chart.seriesRef.current?.priceScale().applyOptions({ autoScale: true }));
  return (
    <div className={styles.chips}>
      {levels.map(({ id, kind, seite, label, titleText }, at) => {
        const place = places[at] ?? "inView";
        const Mark = PLACES[place];
        return (
          <button
            key={id}
            type="button"
            className={classes(styles.chip, styles[kind], place !== "inView" && styles.away)}
            data-place={place}
            data-tooltip={titleText}
            onClick={fitAxis}
          >
            <span className={styles[seite]}>{sideText(seite, t)}</span>
            {kind === "liq" ? label : label.split("·")[0]?.trim()}
            <Mark />
          </button>
        );
      })}
    </div>
  );
}

function sideText(seite: LevelChip["seite"], t: Lookup): string {
  if (seite === "gesamt") return "Σ";
  return seite === "beide" ? `${t("trade.sltp.long")}+${t("trade.sltp.short")}` : t(`trade.sltp.${seite}`);
}

/** Returns for each level whether its price is in the visible range, above it or below it. */
function usePlaces({ seriesRef, chartRef, onFrame, requestFrame }: ChartOverlayProps, levels: Props["levels"]) {
  const [places, setPlaces] = useState<readonly Place[]>([]);
  const latest = useRef(levels);
  latest.current = levels;
  useEffect(
    () =>
      onFrame(() => {
        const height = quietly(() => chartRef.current?.paneSize(0).height) ?? 0;
        const next = latest.current.map(({ price }): Place => {
          const y = quietly(() => seriesRef.current?.priceToCoordinate(price)) ?? -1;
          if (y < 0) return "above";
          return y > height ? "below" : "inView";
        });
        setPlaces((shown) => (next.join() === shown.join() ? shown : next));
      }),
    [seriesRef, chartRef, onFrame],
  );
  const prices = levels.map(({ price }) => price).join();
  useEffect(requestFrame, [prices, requestFrame]);
  return places;
}
