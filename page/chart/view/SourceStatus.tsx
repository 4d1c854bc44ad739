import { useMemo } from "react";
import { PriceFreshnessBadge } from "../../controls/PriceFreshness";
import { useBrokerSymbols } from "../../state/accounts/broker-store";
import { symbolRoot } from "../../state/accounts/symbol-root";
import { useT } from "../../texts";
import { Button } from "../../ui";
import type { ChartPanelModel } from "../contract";
import { cryptoSourceLabel, referenceMarketName, sourceLegendLabel } from "../source-labels";
import styles from "./ChartHeader.module.css";

interface Props {
  chart: ChartPanelModel;
}

const STREAM_TEXTS = {
  live: ["up", "chart.liveData"],
  stale: ["warning", "chart.streamStale"],
  dead: ["danger", "chart.streamDead"],
} as const;

/** How fresh the prices are, and whose they are. */
export function SourceStatus({ chart }: Props) {
  const t = useT();
  if (!chart.hasBroker) return <span className={styles.status}>{t("chart.noBrokerTag")}</span>;
  return (
    <span className={styles.status}>
      <Freshness chart={chart} />
      {!chart.source.marketFallbackBlocked && (
        <>
          <span aria-hidden>·</span>
          <SourceName chart={chart} />
          <AccountSymbolHint chart={chart} />
        </>
      )}
    </span>
  );
}

function Freshness({ chart: { source, lacksSource, overlay, hasRealCandles, streamStatus } }: Props) {
  const t = useT();
  if (!hasRealCandles) return <span>{t(lacksSource ? "chart.noMatchingSourceTag" : "chart.waitingForSource")}</span>;
  const { kind, connectionId } = source.chartSource;
  if (kind === "broker" && connectionId && overlay.dataSource === "broker")
    return <PriceFreshnessBadge connectionId={connectionId} symbol={source.viewSymbol} streamStatus={streamStatus} />;
  const [tone, text] = STREAM_TEXTS[streamStatus];
  return (
    <span className={styles.stream} data-tone={tone}>
      {t(text)}
    </span>
  );
}

function SourceName({ chart: { source, overlay, cryptoBound } }: Props) {
  const t = useT();
  const { brokerBinding, viewSymbol } = source;
  const { symbol, dataSource } = overlay;
  let name = t("chart.refSource", { src: referenceMarketName(symbol) });
  let hint = t("chart.refSourceTitle");
  if (brokerBinding && brokerBinding.platform !== "crypto") {
    name = sourceLegendLabel(dataSource, brokerBinding.broker, brokerBinding.platform, t);
    if (viewSymbol !== symbol) name += ` · ${viewSymbol}`;
    hint = name;
  } else if (brokerBinding && cryptoBound) {
    name = cryptoSourceLabel(dataSource, brokerBinding.broker, t);
    hint = name;
  }
  return (
    <span className={styles.name} data-tooltip={hint}>
      {name}
    </span>
  );
}

/** The account knows the symbol by another name than the chart. */
function AccountSymbolHint({ chart: { source, overlay, setSymbol } }: Props) {
  const t = useT();
  const symbols = useBrokerSymbols();
  const { symbol } = overlay;
  const isBound = source.brokerBinding !== null;
  const sym = useMemo(() => {
    if (isBound) return undefined;
    const [name, root] = [symbol.toUpperCase(), symbolRoot(symbol)];
    return symbols.find((other) => other.name.toUpperCase() !== name && symbolRoot(other.name) === root)?.name;
  }, [isBound, symbol, symbols]);
  if (!sym) return null;
  return (
    <Button size="small" title={t("chart.accountSymbolHintTitle", { sym })} onClick={() => setSymbol(sym)}>
      {t("chart.accountSymbolHint", { sym })}
    </Button>
  );
}
