import { useMemo, useRef, useState } from "react";
import { LinkGroupDot } from "../../controls/LinkGroupDot";
import { recordedNameOf, requestCoinOf } from "../../feeds/base-coin";
import { hasLiquidationFeed, type LiquidationPoint } from "../../feeds/liquidations/liquidations";
import { readText, writeText } from "../../state/storage/local-storage";
import { useNow } from "../../state/use-now";
import { worldTime } from "../../state/when";
import { useLinkedSymbol } from "../../state/workspace/panel-links";
import { useT } from "../../texts";
import {
  Dot,
  formatShort,
  Panel,
  PanelToolbar,
  Segmented,
  type Tone,
  ToolbarSpace,
  usePlace,
  usePlaceInSight,
  useRoom,
} from "../../ui";
import { FoldedTools } from "../canvas/FoldedTools";
import { storedPalette, storePalette } from "../heatmap/book/book-look";
import { HeatmapPaletteToggle } from "../heatmap/controls/HeatmapPaletteToggle";
import { HeatmapControlsHint, ResetViewButton, SpanPresetSelect } from "../heatmap/controls/ViewTools";
import type { PaletteName } from "../heatmap/draw/palettes";
import {
  LIQUIDATION_SPAN_PRESETS,
  LiquidationEventHeatmap,
  type LiquidationHeatmapControls,
} from "../heatmap/liquidations/LiquidationEventHeatmap";
import { createHeatmapView, type HeatmapViewPrefs, heatmapViewPrefs } from "../heatmap/view/heatmap-view";
import { OrderFlowExplainer, type OrderFlowInsight } from "../source/OrderFlowExplainer";
import { LiquidationList } from "./LiquidationList";
import styles from "./Liquidations.module.css";
import { HOUR_MS } from "./liquidation-buffer";
import { liquidationInsights, summarizeRecentLiquidations } from "./liquidation-insights";
import { LINE_TEXTS, type LiquidationLine, useLiquidations } from "./use-liquidations";
import { LiquidationZonenView } from "./zones/LiquidationZonenView";

const VIEWS = ["zonen", "heatmap", "list"] as const;
type View = (typeof VIEWS)[number];
const VIEW_TEXTS: Readonly<Record<View, string>> = {
  zonen: "liq.viewZonen",
  heatmap: "liq.viewHeatmap",
  list: "liq.viewList",
};
const VIEW_KEY = "terminal.liq.view";
const storedView = (): View => VIEWS.find((view) => view === readText(VIEW_KEY)) ?? "zonen";

const LINE_TONES: Readonly<Record<LiquidationLine, Tone>> = { opening: "neutral", open: "up", broken: "warning" };

const NONE: readonly LiquidationPoint[] = [];

/** From this width on, the toolbar has room for all tools. */
const ALL_TOOLS_WIDTH = 620;
const ZONE_TOOLS_WIDTH = 420;

/** Shows past liquidations, and the prices at which further positions would be liquidated. */
export function LiquidationsPanel({ panelId, symbol: own = "BTCUSD" }: { panelId: string; symbol?: string }) {
  const t = useT();
  const { symbol } = useLinkedSymbol(panelId, own);
  const [view, setView] = useState(storedView);
  const [palette, setPalette] = useState<PaletteName>(storedPalette);
  const [heatmapView, setHeatmapView] = useState<HeatmapViewPrefs>(() =>
    heatmapViewPrefs(createHeatmapView(24 * 3_600_000)),
  );
  const heatmap = useRef<LiquidationHeatmapControls>(null);
  const [place, room] = useRoom();
  usePlace(`liquidations ${panelId}`, place);
  const { market, own: events, since, line } = useLiquidations(symbol, usePlaceInSight(`liquidations ${panelId}`));
  const hasFeed = hasLiquidationFeed(symbol);
  // The sums of the last hour need a full hour of liquidations, so show none before.
  const ofHour = since <= worldTime() - HOUR_MS ? events : null;
  const insights = useInsights(symbol, hasFeed ? ofHour : null);
  // Without a feed for the symbol there is no heatmap. The list still shows the rest of the market.
  const shown = hasFeed || view === "zonen" ? view : "list";
  return (
    <Panel className={styles.panel}>
      <div ref={place}>
        <PanelToolbar label={`${t("liq.title")} · ${symbol}`}>
          <span className={styles.symbol}>{symbol}</span>
          <LinkGroupDot panelId={panelId} />
          {hasFeed && (
            <Segmented
              label={t("liq.viewToggle")}
              value={view}
              onChange={(next) => {
                writeText(VIEW_KEY, next);
                setView(next);
              }}
              options={VIEWS.map((value) => ({ value, label: t(VIEW_TEXTS[value]), hint: t("liq.viewToggle") }))}
            />
          )}
          {shown !== "list" && (
            <FoldedTools label={t("zones.style")} isFolded={room.width < ALL_TOOLS_WIDTH}>
              <HeatmapPaletteToggle
                palette={palette}
                onPaletteChange={(next) => {
                  storePalette(next);
                  setPalette(next);
                }}
              />
            </FoldedTools>
          )}
          {shown === "heatmap" && (
            <>
              <HeatmapControlsHint />
              <ResetViewButton view={heatmapView} onReset={() => heatmap.current?.reset()} />
              <SpanPresetSelect
                spanMs={heatmapView.spanMs}
                presets={LIQUIDATION_SPAN_PRESETS}
                onChange={(minutes) => heatmap.current?.applyPreset(minutes)}
              />
            </>
          )}
          <ToolbarSpace />
          <span className={styles.live} data-live={line !== "broken"} role="status">
            <Dot tone={LINE_TONES[line]} />
            <span>{t(LINE_TEXTS[line])}</span>
          </span>
        </PanelToolbar>
      </div>
      {hasFeed && <LastHour events={ofHour} />}
      {shown === "zonen" && (
        <LiquidationZonenView
          key={requestCoinOf(symbol)}
          panelId={panelId}
          symbol={recordedNameOf(symbol)}
          coin={requestCoinOf(symbol)}
          palette={palette}
          isNarrow={room.width < ZONE_TOOLS_WIDTH}
        />
      )}
      {shown === "heatmap" && (
        <LiquidationEventHeatmap
          key={symbol}
          panelId={panelId}
          symbol={symbol}
          events={events ?? NONE}
          palette={palette}
          waitingText={t(line === "open" ? "liq.waitingSymbol" : LINE_TEXTS[line], { symbol })}
          apiRef={heatmap}
          onMetaChange={setHeatmapView}
        />
      )}
      {shown === "list" && <LiquidationList symbol={symbol} own={events ?? NONE} market={market} line={line} />}
      <OrderFlowExplainer panelKind="liquidation" insights={insights} />
    </Panel>
  );
}

function LastHour({ events }: { events: readonly LiquidationPoint[] | null }) {
  const t = useT();
  const sums = events && summarizeRecentLiquidations(events, worldTime());
  return (
    <div className={styles.cards}>
      <LiquidationStatCard side="long" label={t("liq.longsHour")} value={sums?.longs1h} />
      <LiquidationStatCard side="short" label={t("liq.shortsHour")} value={sums?.shorts1h} />
    </div>
  );
}

const LiquidationStatCard = (props: { side: LiquidationPoint["side"]; label: string; value: number | undefined }) => (
  <div className={styles.card} data-side={props.side}>
    {props.label}
    <b>{props.value === undefined ? "—" : formatShort(props.value)}</b>
    <span>USDT</span>
  </div>
);

const INSIGHTS_MS = 5000;

/** Returns statements about the last hour's liquidations. To be readable, they change only every few seconds. */
function useInsights(symbol: string, events: readonly LiquidationPoint[] | null): readonly OrderFlowInsight[] {
  const t = useT();
  const now = useNow(INSIGHTS_MS);
  const hasFeed = events !== null;
  return useMemo(
    () => (events ? liquidationInsights(summarizeRecentLiquidations(events, worldTime()), t) : []),
    [symbol, hasFeed, t, now],
  );
}
