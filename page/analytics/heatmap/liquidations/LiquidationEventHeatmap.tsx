import { type RefObject, useEffect } from "react";
import type { LiquidationPoint } from "../../../feeds/liquidations/liquidations";
import { marketDigits } from "../../../feeds/use-known-accounts";
import { useT } from "../../../texts";
import { Cut, Dot, formatPrice, formatUsdShort } from "../../../ui";
import styles from "../controls/Heatmap.module.css";
import { HeatmapCanvas } from "../controls/HeatmapCanvas";
import { useHeatmap } from "../controls/use-heatmap";
import type { PaletteName } from "../draw/palettes";
import type { HistoryStatus } from "../history/history-keeper";
import type { HeatmapViewPrefs } from "../view/heatmap-view";
import { LiquidationHeatmap } from "./liquidation-heatmap";

/** The functions that the controls in the panel's header call. */
export interface LiquidationHeatmapControls {
  applyPreset(minutes: number): void;
  reset(): void;
}

interface Props {
  panelId: string;
  symbol: string;
  /** The live liquidations of the symbol, oldest first. */
  events: readonly LiquidationPoint[];
  palette: PaletteName;
  /** The text that is shown until the first data arrive. */
  waitingText: string;
  /** The heatmap sets this to the functions that the panel's header calls. Null while the heatmap isn't mounted. */
  apiRef: RefObject<LiquidationHeatmapControls | null>;
  onMetaChange(view: HeatmapViewPrefs): void;
}

export const LIQUIDATION_SPAN_PRESETS: readonly number[] = [60, 240, 1440, 10_080, 43_200];

const STATUS_TEXTS: Readonly<Record<HistoryStatus, string | null>> = {
  error: "liq.histError",
  loading: "liq.histLoading",
  none: "liq.histNone",
  server: null,
};

/**
 * Shows past liquidations over time and price. Use the symbol as the React key, because a heatmap can't change its
 * symbol.
 */
export function LiquidationEventHeatmap(props: Props) {
  const { panelId, symbol, events, palette, waitingText, apiRef, onMetaChange } = props;
  const t = useT();
  const [heatmap, { spanMs, followTime, autoPrice, status, hasData }] = useHeatmap(
    () => new LiquidationHeatmap(symbol),
  );
  useEffect(() => heatmap.setPalette(palette), [heatmap, palette]);
  useEffect(() => heatmap.setLive(events), [heatmap, events]);
  useEffect(() => onMetaChange({ spanMs, followTime, autoPrice }), [onMetaChange, spanMs, followTime, autoPrice]);
  useEffect(() => {
    apiRef.current = heatmap;
    return () => {
      if (apiRef.current === heatmap) apiRef.current = null;
    };
  }, [heatmap, apiRef]);

  const statusText = STATUS_TEXTS[status];
  return (
    <>
      <div className={styles.line}>
        <Cut>{t("liq.heatmapNote")}</Cut>
      </div>
      {statusText && (
        <div className={styles.line}>
          <Cut>{t(statusText)}</Cut>
        </div>
      )}
      <HeatmapCanvas
        heatmap={heatmap}
        panelId={panelId}
        label={`${t("liq.title")} · ${symbol}`}
        read={({ price, usd }) => [
          [t("liq.price"), formatPrice(price, marketDigits(symbol, price))],
          [t("liq.notional"), formatUsdShort(usd)],
        ]}
      >
        {!hasData && (
          <div className={styles.over}>
            <Dot tone="accent" />
            {waitingText}
          </div>
        )}
      </HeatmapCanvas>
      <footer className={styles.footer}>
        <Cut>{`${t("liq.dotsLegend")} · ${t(status === "server" ? "liq.histServer" : "liq.bufferOnly")}`}</Cut>
      </footer>
    </>
  );
}
