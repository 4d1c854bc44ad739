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
  /** Minutes. */
  presets: readonly number[];
  exchange: string;
  looks?: ReactNode;
  /** One line above the heat; the feed's silence takes its place. */
  notice: string | null;
  isConnecting: boolean;
  /** Where the book comes from. */
  origin: string;
  /** How much there is of it. */
  amount: readonly (string | null)[];
  readMore?(reading: Reading): [name: string, value: string][];
}

/** The frame of a book's heatmap: tools above it, what there is to know of its data around it. */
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

/** The heat is always that of the chosen book, whatever feed the other order-flow panels read. */
function BookReference({ symbol, source }: Pick<BookViewProps, "symbol" | "source">) {
  const resolved = useOrderFlowSource(symbol);
  const isOwn = resolved?.reference === "binanceFutures" && source === "binance";
  return <ReferenceMarketBanner resolved={resolved && !isOwn ? { ...resolved, exchange: source } : null} />;
}

/** For a market whose book the exchange doesn't offer: nothing is loaded. */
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
