import { useEffect, useMemo, useRef, useState } from "react";
import type { ChartOverlayProps } from "../../chart/contract";
import { useSeriesLayer } from "../../chart/series-layer";
import { ChartNotice } from "../../controls/ChartNotice";
import { hasFullBook } from "../../feeds/books/full-book";
import { hasLiquidationFeed } from "../../feeds/liquidations/liquidations";
import { LiquidityZoneTracker, type WallEvent } from "../../feeds/zones/zone-tracker";
import { storeZonesSnapshot } from "../../feeds/zones/zones-snapshot";
import { steadyNow, worldTime } from "../../state/when";
import { useT } from "../../texts";
import { usePlaceInSight } from "../../ui";
import { useZonesSettings, type ZonesSettings } from "../overlays/zones-store";
import { type CurrentZones, currentZones, type ZoneSources } from "./current-zones";
import { useWallMessages } from "./use-wall-messages";
import { zoneLabels } from "./zone-label";
import { followFuturesBook, followLiquidations, followMinutes, followSpotBook } from "./zone-sources";
import { createZonesLayer, type DrawnZones } from "./zones-layer";

const ZONES_RECOMPUTE_MS = 1000;

/** Shows the prices at which large orders wait, or at which many positions were liquidated. */
export function Zones(chart: ChartOverlayProps) {
  const t = useT();
  const { panelId, symbol, look } = chart;
  const settings = useZonesSettings(panelId);
  const { source, buch, style, genaueLinie } = settings;
  const [lacksBook, lacksLiquidations] = [!hasFullBook(symbol), !hasLiquidationFeed(symbol)];
  const [messages, tellWalls] = useWallMessages(symbol);
  const zones = useCurrentZones(symbol, settings, usePlaceInSight(panelId), tellWalls);

  const { text } = look.colours;
  const { background } = look.design;
  const drawn = useMemo<DrawnZones>(
    () => ({
      zones: zones.shown.map((zone) => ({ ...zone, labels: zoneLabels(zone, genaueLinie && zone.kind === "book", t) })),
      maxUsd: Math.max(...zones.shown.map(({ notionalUsd }) => notionalUsd)),
      style,
      genaueLinie,
      colours: { text, background },
    }),
    [zones.shown, style, genaueLinie, t, text, background],
  );
  useSeriesLayer(chart, createZonesLayer, drawn);

  const label = t("zones.overlayLabel");
  if ((source === "liq" || lacksBook) && (source === "book" || lacksLiquidations))
    return (
      <ChartNotice tone="neutral" label={label}>
        {t("zones.unavailable", { symbol })}
      </ChartNotice>
    );
  // If the user wants both order books but only one has data, say which one is missing.
  const silent = (["Spot", "Futures"] as const).filter((book) => !zones.books.includes(book));
  const isPart = source !== "liq" && !lacksBook && buch === "beide" && silent.length === 1;
  const hints = [
    source !== "liq" && lacksBook && t("zones.noBook", { symbol }),
    source !== "book" && lacksLiquidations && t("zones.noLiq", { symbol }),
    zones.isWaiting && t("zones.waiting"),
    isPart && t("common.without", { names: silent.join() }),
  ].filter(Boolean);
  return (
    <>
      {messages.length > 0 && (
        <ChartNotice tone="warning" label={label}>
          <ul>
            {messages.map(({ id, text }) => (
              <li key={id}>{text}</li>
            ))}
          </ul>
        </ChartNotice>
      )}
      {hints.length > 0 && (
        <ChartNotice tone="neutral" late label={label}>
          {hints.join(" · ")}
        </ChartNotice>
      )}
    </>
  );
}

const NONE: CurrentZones = { all: [], shown: [], walls: [], isWaiting: true, books: [] };

function useCurrentZones(
  symbol: string,
  settings: Readonly<ZonesSettings>,
  isInSight: boolean,
  onWalls: (walls: readonly WallEvent[]) => void,
): CurrentZones {
  const [zones, setZones] = useState(NONE);
  const sources = useRef<ZoneSources>({ spot: null, futures: null, minutes: [], liquidations: new Map() }).current;
  const { source, buch, minNotionalUsd, maxZones, staerkste, standfest } = settings;
  const wantsBook = source !== "liq" && hasFullBook(symbol);
  const wantsSpot = wantsBook && buch !== "futures";
  const wantsFutures = wantsBook && buch !== "spot";
  const wantsMinutes = wantsBook && standfest;
  const wantsLiquidations = source !== "book" && hasLiquidationFeed(symbol);

  useEffect(() => (wantsSpot ? followSpotBook(symbol, sources) : undefined), [symbol, sources, wantsSpot]);
  useEffect(() => (wantsFutures ? followFuturesBook(symbol, sources) : undefined), [symbol, sources, wantsFutures]);
  useEffect(
    () => (wantsMinutes ? followMinutes(symbol, sources, buch) : undefined),
    [symbol, sources, wantsMinutes, buch],
  );
  useEffect(
    () => (wantsLiquidations ? followLiquidations(symbol, sources) : undefined),
    [symbol, sources, wantsLiquidations],
  );
  // The tracker remembers large orders ("walls") for a few minutes, and reports those that have gone. Start a new
  // tracker when the settings change or the chart comes into view again. The old tracker would compare the current
  // orders with outdated ones, or with those of another order book, and would report the wrong orders as gone.
  useEffect(() => {
    if (!isInSight) return;
    const tracker = new LiquidityZoneTracker();
    const choice = { minNotionalUsd, maxZones, staerkste, standfest };
    const recompute = () => {
      const current = currentZones(sources, choice, tracker, worldTime(), steadyNow());
      storeZonesSnapshot(symbol, current.all);
      if (current.walls.length > 0) onWalls(current.walls);
      setZones(current);
    };
    recompute();
    const timer = setInterval(recompute, ZONES_RECOMPUTE_MS);
    return () => clearInterval(timer);
  }, [symbol, source, buch, minNotionalUsd, maxZones, staerkste, standfest, isInSight, sources, onWalls]);
  return zones;
}
