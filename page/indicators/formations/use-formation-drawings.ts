import { useEffect, useRef } from "react";
import { hexToRgba } from "../../chart/chart-look";
import type { ChartOverlayProps } from "../../chart/contract";
import { timeOfPosition } from "../../chart/drawings/time-to-x";
import { type ChartApi, kitTime, quietly } from "../../chart/kit";
import { useBarsAhead } from "../../chart/use-bars-ahead";
import { SettingsStore } from "../../state/settings-store";
import { type Lookup, useT } from "../../texts";
import { FormationDrawings, type ShownLine, type ShownTarget } from "./formation-drawings";
import { placeFormationLine, type Slots } from "./formation-geometry";
import { type FormationSelection, formationFilter } from "./formation-selection";
import { mergeFormationTargets, targetTitle } from "./formation-targets";
import { lineText } from "./formation-texts";
import type { FormationLine, FormationModel } from "./formation-types";

const INVALID_COLOUR = "#6b7280";
const POSSIBLE_ALPHA = 0.55;

/** Keeps the chosen patterns on the chart, with the channels that were left if the user wants to see them. */
export function useFormationDrawings(chart: ChartOverlayProps, model: FormationModel, selection: FormationSelection) {
  const t = useT();
  const { chartRef, seriesRef, barsRef, onFrame, chartVersion, barsTick } = chart;
  const barsAhead = useBarsAhead(chart);
  const colour = SettingsStore((state) => state.formationsFarbe);
  const showsBroken = SettingsStore((state) => state.brokenChannelsVisible);
  const drawingsRef = useRef<FormationDrawings | null>(null);

  // Another version is another chart.
  useEffect(() => {
    const [kit, series] = [chartRef.current, seriesRef.current];
    if (!kit || !series) return;
    const width = () => quietly(() => kit.timeScale().width()) ?? 0;
    const height = () => quietly(() => kit.paneSize().height) ?? 0;
    // Patterns come with the times of the account's bars.
    const context = { chart: kit, series, width, height, ahead: () => 0 };
    const drawings = new FormationDrawings(context);
    drawingsRef.current = drawings;
    return () => {
      drawingsRef.current = null;
      // A chart that makes room for another timeframe stays in view until that one has candles, with its drawings.
      if (chartRef.current === kit) drawings.show([], []);
    };
  }, [chartRef, seriesRef, chartVersion]);

  // Another tick is other bars, which change in place.
  useEffect(() => {
    const lines = chosenLines(model, selection, showsBroken);
    const targets = shownTargets(model, selection, colour, t);
    if (lines.length + targets.length === 0) {
      drawingsRef.current?.show([], []);
      return;
    }
    let drawnTo: number | null = null;
    const draw = () => {
      const kit = chartRef.current;
      const last = kit && lastSlot(kit);
      if (!kit || last === null || last === drawnTo) return;
      drawnTo = last;
      const slots = slotsOf(kit, barsRef.current, last);
      drawingsRef.current?.show(
        lines.flatMap((line) => shownLine(line, slots, colour, lineText(line, barsAhead, t))),
        targets,
      );
    };
    draw();
    // Boundaries go on to the chart's last slot, and the user sets how many there are.
    return onFrame(draw);
  }, [model, selection, showsBroken, colour, barsAhead, t, chartRef, barsRef, onFrame, chartVersion, barsTick]);
}

function chosenLines({ lines }: FormationModel, selection: FormationSelection, showsBroken: boolean) {
  const isChosen = formationFilter(selection);
  return lines.filter((line) => (line.broken ? showsBroken : isChosen(line)));
}

function shownTargets(
  { symbol, targets }: FormationModel,
  selection: string,
  colour: string,
  t: Lookup,
): ShownTarget[] {
  return mergeFormationTargets(symbol, targets.filter(formationFilter(selection))).map((target) => ({
    id: target.id,
    price: target.preis,
    textColor: colour,
    color: target.aktiv ? colour : hexToRgba(colour, POSSIBLE_ALPHA),
    isSolid: target.aktiv,
    title: targetTitle(target, t),
  }));
}

function shownLine(line: FormationLine, slots: Slots, colour: string, text: string | undefined): ShownLine[] {
  const punkte = placeFormationLine(line, slots);
  if (!punkte) return [];
  const { id, stil, invalidiert } = line;
  return [
    {
      id,
      punkte,
      color: invalidiert ? INVALID_COLOUR : colour,
      isSolid: stil === "solid",
      isOver: invalidiert,
      text,
    },
  ];
}

const lastSlot = (chart: ChartApi): number | null =>
  quietly(() => chart.timeScale().timeToIndex(kitTime(Number.MAX_SAFE_INTEGER), true)) ?? null;

/** The bars, and the empty places that the chart keeps behind them. */
function slotsOf(chart: ChartApi, bars: Slots, last: number): Slots {
  const scale = chart.timeScale();
  const newest = bars.at(-1);
  const at = newest ? scale.timeToIndex(kitTime(newest.time), true) : null;
  if (at === null) return bars;
  const empty = Array.from({ length: last - at }, (_, index) => timeOfPosition(scale, at + 1 + index));
  return [...bars, ...empty.flatMap((time) => (time === null ? [] : { time }))];
}
