import { Info, Minus, Plus, RotateCcw } from "lucide-react";
import { useEffect, useMemo, useRef, useState } from "react";
import { hasLiquidationFeed } from "../../../feeds/liquidations/liquidations";
import { useServerData } from "../../../indicators/overlays/use-server-data";
import { currentLanguage, useT } from "../../../texts";
import {
  Button,
  EmptyState,
  formatUsdShort,
  IconButton,
  LoadingState,
  PanelToolbar,
  Popover,
  Segmented,
  ToolbarSpace,
} from "../../../ui";
import { FoldedTools } from "../../canvas/FoldedTools";
import { HeatmapCanvas } from "../../heatmap/controls/HeatmapCanvas";
import type { PaletteName } from "../../heatmap/draw/palettes";
import styles from "../Liquidations.module.css";
import { BUTTON_STEP, ZonesChart, type ZonesReading } from "./zones-chart";
import { FINE_MOST_HOURS, type LiquidationZonesData, liquidationZonesPath, readLiquidationZones } from "./zones-data";
import { hourText, type ZonesWords, zonesWords } from "./zones-texts";

const POLL_MS = 60_000;
const HOURS = [24, 48, 72, 168];

interface Props {
  panelId: string;
  /** The symbol of the single coin, for example BONKUSDT instead of 1000BONKUSDT. */
  symbol: string;
  /** Also use the coin as the React key, because its data and its view can't be used for another coin. */
  coin: string;
  palette: PaletteName;
  isNarrow: boolean;
}

/** Shows at which prices leveraged positions in a coin would be liquidated, as estimated by a model on the server. */
export function LiquidationZonenView({ panelId, symbol, coin, palette, isNarrow }: Props) {
  const t = useT();
  const [hours, setHours] = useState(72);
  const [isFine, setFine] = useState(false);
  const [chart] = useState(() => new ZonesChart());
  const answer = useServerData(liquidationZonesPath(coin, hours, isFine), POLL_MS, readLiquidationZones);
  // Keep showing the last data while new data are loading.
  const last = useRef<LiquidationZonesData | null>(null);
  if (answer.state === "known") last.current = answer.data;
  const data = answer.state === "failed" ? null : last.current;
  const language = currentLanguage();
  const texts = useMemo(() => zonesWords(language, symbol), [language, symbol]);
  useEffect(() => {
    if (data) chart.show({ data, palette, words: texts });
  }, [chart, data, palette, texts]);

  const { words } = texts;
  const noneText = hasLiquidationFeed(symbol) ? words.tooFew(coin) : t("liq.notAvailable", { symbol });
  return (
    <>
      <PanelToolbar label={words.title}>
        <Popover label={words.title} trigger={<IconButton label={words.info} icon={<Info />} />}>
          <p className={styles.note}>{words.note}</p>
        </Popover>
        <Segmented
          label={words.title}
          value={hours}
          onChange={(next) => {
            chart.reset();
            setHours(next);
          }}
          options={HOURS.map((value) => ({
            value,
            label: value === 168 ? "7d" : `${value}h`,
            disabled: isFine && value > FINE_MOST_HOURS,
          }))}
        />
        <Button
          title={words.closeRangeHint}
          pressed={isFine}
          onClick={() => {
            chart.reset();
            setFine(!isFine);
          }}
        >
          {words.closeRange}
        </Button>
        <ToolbarSpace />
        {data && (
          <span className={styles.facts}>
            {words.price} <b>{texts.price(data.kurs)} $</b> · OI {formatUsdShort(data.oiUsd.gesamt)}
          </span>
        )}
        <FoldedTools label={t("zones.style")} isFolded={isNarrow}>
          <IconButton label={words.zoomIn} icon={<Plus />} onClick={() => chart.zoomPrice(1 / BUTTON_STEP)} />
          <IconButton label={words.zoomOut} icon={<Minus />} onClick={() => chart.zoomPrice(BUTTON_STEP)} />
          <IconButton label={words.reset} icon={<RotateCcw />} onClick={() => chart.reset()} />
        </FoldedTools>
      </PanelToolbar>
      {data ? (
        <>
          <HeatmapCanvas
            heatmap={chart}
            panelId={panelId}
            label={`${words.title} ${data.symbol}`}
            read={(reading) => readingLines(reading, texts)}
          />
          <p className={styles.summary}>{summaryOf(data, texts)}</p>
        </>
      ) : answer.state === "failed" ? (
        <EmptyState title={answer.isSilent ? t("auth.serverSilent") : noneText} />
      ) : (
        <LoadingState title={words.loading} />
      )}
    </>
  );
}

function readingLines(reading: ZonesReading, { words, price }: ZonesWords): [string, string][] {
  const span: [string, string] = [words.price, `${price(reading.low)}–${price(reading.high)}`];
  if (reading.kind === "active")
    return [span, ["Long", formatUsdShort(reading.longUsd)], ["Short", formatUsdShort(reading.shortUsd)]];
  return [[words.time, hourText(reading.t)], span, [words.estimated, formatUsdShort(reading.usd)]];
}

function summaryOf({ aktiv, cluster }: LiquidationZonesData, { words, price }: ZonesWords): string {
  const sum = (side: "longUsd" | "shortUsd") => formatUsdShort(aktiv.reduce((total, zone) => total + zone[side], 0));
  const [below, above] = [cluster.unter[0], cluster.ueber[0]];
  const place = (largest: { p: number; usd: number }) => `${price(largest.p)} $ (${formatUsdShort(largest.usd)})`;
  const largest = [
    below && `${words.largestBelow} ${place(below)}`,
    above && `${below ? words.above : words.largestAbove} ${place(above)}`,
  ].filter(Boolean);
  return `${words.sums(sum("longUsd"), sum("shortUsd"))}${largest.length > 0 ? ` ${largest.join(", ")}.` : ""}`;
}
