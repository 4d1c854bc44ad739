import notice from "../../controls/ChartNotice.module.css";
import { PriceFreshnessBadge } from "../../controls/PriceFreshness";
import { useNameOfAccount } from "../../state/accounts/account-name";
import { useAccountsKnown } from "../../state/accounts/accounts-known";
import { useT } from "../../texts";
import { Button } from "../../ui";
import type { ChartPanelModel } from "../contract";
import { cryptoSourceLabel, referenceMarketName, sourceLegendLabel } from "../source-labels";
import styles from "./ChartHeader.module.css";
import { isUncharted } from "./uncharted";

interface Props {
  chart: ChartPanelModel;
}

const STREAM_TEXTS = {
  live: ["up", "chart.liveData"],
  stale: ["warning", "chart.streamStale"],
  dead: ["danger", "chart.streamDead"],
} as const;

/** Shows how current the prices are, and where they come from. */
export function SourceStatus({ chart }: Props) {
  const t = useT();
  const isSure = useAccountsKnown() === "known";
  if (!chart.hasBroker) return <span className={styles.status}>{isSure && t("chart.noBrokerTag")}</span>;
  return (
    <span className={styles.status}>
      <Freshness chart={chart} />
      {!chart.source.marketFallbackBlocked && !isUncharted(chart) && (
        <>
          <SourceName chart={chart} />
          <AccountSymbolHint chart={chart} />
        </>
      )}
    </span>
  );
}

function Freshness({ chart }: Props) {
  const t = useT();
  const { source, lacksSource, overlay, hasRealCandles, streamStatus } = chart;
  if (lacksSource) return <span>{t("chart.noMatchingSourceTag")}</span>;
  if (isUncharted(chart)) return <span>{t("chart.noChartTag")}</span>;
  const waiting = <span className={notice.late}>{t("chart.waitingForSource")}</span>;
  if (!hasRealCandles) return waiting;
  const { kind, connectionId } = source.chartSource;
  // The chart's prices can be current before the first live price arrives: an account's bars end with the current
  // price, and in a closed market no newer price exists.
  const isOfNow = streamStatus !== "opening" || overlay.dataSource === "broker" || overlay.rests;
  if (kind === "broker" && connectionId && isOfNow && !source.isReconnecting) {
    const status = streamStatus === "opening" ? "live" : streamStatus;
    return <PriceFreshnessBadge connectionId={connectionId} symbol={source.viewSymbol} streamStatus={status} />;
  }
  if (streamStatus === "opening") return waiting;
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
  const account = useNameOfAccount(brokerBinding?.connectionId, brokerBinding?.broker ?? "");
  const { symbol, dataSource } = overlay;
  let name = t("chart.refSource", { src: referenceMarketName(symbol) });
  let hint = t("chart.refSourceTitle");
  if (brokerBinding && brokerBinding.platform !== "crypto") {
    name = sourceLegendLabel(dataSource, account, brokerBinding.platform, t);
    if (viewSymbol !== symbol) name += ` · ${viewSymbol}`;
    hint = name;
  } else if (brokerBinding && cryptoBound) {
    name = cryptoSourceLabel(dataSource, account, t);
    hint = name;
  }
  return (
    <span className={styles.name} data-tooltip={hint}>
      <span aria-hidden>· </span>
      {name}
    </span>
  );
}

/** Offers to switch the chart to the account's name for the symbol, because positions and orders have that name. */
function AccountSymbolHint({ chart: { source, overlay, setSymbol } }: Props) {
  const t = useT();
  const sym = source.viewSymbol;
  if (sym === overlay.symbol) return null;
  return (
    <Button size="small" title={t("chart.accountSymbolHintTitle", { sym })} onClick={() => setSymbol(sym)}>
      {t("chart.accountSymbolHint", { sym })}
    </Button>
  );
}
