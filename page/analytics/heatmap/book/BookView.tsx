import { TriangleAlert } from "lucide-react";
import type { ReactNode } from "react";
import { marketDigits } from "../../../feeds/use-known-accounts";
import { useT } from "../../../texts";
import { Cut, EmptyState, formatAge, formatPrice, formatUsdShort, PanelBody, Spinner } from "../../../ui";
import { ReferenceMarketBanner } from "../../source/ReferenceMarketBanner";
import { useOrderFlowSource } from "../../source/use-order-flow-source";
import styles from "../controls/Heatmap.module.css";
import { HeatmapCanvas } from "../controls/HeatmapCanvas";
import { ViewTools } from "../controls/ViewTools";
import type { Heatmap, HeatmapFacts, Reading } from "../heatmap";
import { BookToolbar, type BookViewProps } from "./BookToolbar";

interface Props extends BookViewProps {
  heatmap: Pick<Heatmap, "attach" | "setInSight" | "readingAt" | "zoomPrice" | "reset" | "applyPreset" | "togglePause">;
  facts: HeatmapFacts & { silentMs: number | null };
  /** The lengths of the visible period that the user can choose, in minutes. */
  presets: readonly number[];
  exchange: string;
  looks?: ReactNode;
  /** A line of text above the heatmap. While the feed is silent, a warning replaces it. */
  notice: string | null;
  isConnecting: boolean;
  /** Says where the order book comes from. */
  origin: string;
  /** Texts that say how much data there is. Null is left out. */
  amount: readonly (string | null)[];
  readMore?(reading: Reading): [name: string, value: string][];
}

/** The layout of an order book's heatmap: toolbar, notices, canvas and footer. */
export function BookView(props: Props) {
  const t = useT();
  const { heatmap, facts, presets, exchange, looks, notice, isConnecting, origin, amount, readMore, ...view } = props;
  const { panelId, symbol } = view;
  const connecting = t("liqmap.connectingSrc", { src: exchange });
  return (
    <>
      <BookToolbar {...view} looks={looks}>
        <ViewTools heatmap={heatmap} facts={facts} presets={presets} />
      </BookToolbar>
      <BookReference {...view} />
      {facts.silentMs !== null ? (
        <div className={styles.line} data-tone="warning" role="status">
          <Cut>{`${connecting} · ${formatAge(facts.silentMs)}`}</Cut>
        </div>
      ) : (
        notice && (
          <div className={styles.line}>
            <Cut>{notice}</Cut>
          </div>
        )
      )}
      <HeatmapCanvas
        heatmap={heatmap}
        panelId={panelId}
        label={`${t("liqmap.title")} · ${symbol}`}
        read={(reading) => [
          [t("liqmap.tooltipPrice"), formatPrice(reading.price, marketDigits(symbol))],
          [t("liqmap.tooltipVolume"), formatUsdShort(reading.usd)],
          ...(readMore?.(reading) ?? []),
        ]}
      >
        {isConnecting && (
          <div className={styles.over}>
            <Spinner />
            {connecting}
          </div>
        )}
      </HeatmapCanvas>
      <footer className={styles.footer}>
        <Cut>{`${origin} · ${t(facts.status === "server" ? "liqmap.histServer" : "liqmap.sinceOpen")}`}</Cut>
        {facts.isPaused && <strong>{t("liqmap.pausedBadge")}</strong>}
        <Cut>{amount.filter(Boolean).join(" · ")}</Cut>
      </footer>
    </>
  );
}

/**
 * Shows a note if the order book isn't that of the user's exchange. The note names the exchange of this heatmap,
 * because the other order-flow panels can use another one.
 */
function BookReference({ symbol, source }: Pick<BookViewProps, "symbol" | "source">) {
  const resolved = useOrderFlowSource(symbol);
  const isOwn = resolved?.reference === "binanceFutures" && source === "binance";
  return <ReferenceMarketBanner resolved={resolved && !isOwn ? { ...resolved, exchange: source } : null} />;
}

/** Shown if the exchange doesn't offer the order book of this market. Loads nothing. */
export function UnavailableBook({ exchange, ...view }: BookViewProps & { exchange: string }) {
  const t = useT();
  return (
    <>
      <BookToolbar {...view} />
      <BookReference {...view} />
      <PanelBody>
        <EmptyState
          icon={<TriangleAlert />}
          title={t("liqmap.unavailableSrc", { symbol: view.symbol, src: exchange })}
        />
      </PanelBody>
    </>
  );
}
