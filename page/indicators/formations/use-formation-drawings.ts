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

/** Draws the chosen patterns on the chart, and also the broken channels if the user wants to see them. */
export function useFormationDrawings(chart: ChartOverlayProps, model: FormationModel, selection: FormationSelection) {
  const t = useT();
  const { chartRef, seriesRef, barsRef, onFrame, chartVersion, barsTick } = chart;
  const barsAhead = useBarsAhead(chart);
  const colour = SettingsStore((state) => state.formationsFarbe);
  const showsBroken = SettingsStore((state) => state.brokenChannelsVisible);
  const drawingsRef = useRef<FormationDrawings | null>(null);

  // A new `chartVersion` means a new chart, so create new drawings.
  useEffect(() => {
    const [kit, series] = [chartRef.current, seriesRef.current];
    if (!kit || !series) return;
    const width = () => quietly(() => kit.timeScale().width()) ?? 0;
    const height = () => quietly(() => kit.paneSize().height) ?? 0;
    // The times of patterns are by the same clock as the account's bars, so there is nothing to convert.
    const context = { chart: kit, series, width, height, ahead: () => 0 };
    const drawings = new FormationDrawings(context);
    drawingsRef.current = drawings;
    return () => {
      drawingsRef.current = null;
      // Clear the drawings only if the chart stays. A replaced chart keeps its drawings, because it remains visible
      // until the new chart has candles.
      if (chartRef.current === kit) drawings.show([], []);
    };
  }, [chartRef, seriesRef, chartVersion]);

  // The bars change in place, so `barsTick` tells when to draw again.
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
    // Draw again when the right end of the time axis moves, because the patterns' boundaries continue up to this end.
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
      isInvalid: invalidiert,
      text,
    },
  ];
}

const lastSlot = (chart: ChartApi): number | null =>
  quietly(() => chart.timeScale().timeToIndex(kitTime(Number.MAX_SAFE_INTEGER), true)) ?? null;

/** Returns all times on the time axis: those of the bars, and those in the empty space after the newest bar. */
function slotsOf(chart: ChartApi, bars: Slots, last: number): Slots {
  const scale = chart.timeScale();
  const newest = bars.at(-1);
  const at = newest ? scale.timeToIndex(kitTime(newest.time), true) : null;
  if (at === null) return bars;
  const empty = Array.from({ length: last - at }, (_, index) => timeOfPosition(scale, at + 1 + index));
  return [...bars, ...empty.flatMap((time) => (time === null ? [] : { time }))];
}
