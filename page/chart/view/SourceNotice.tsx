import { ChartNoAxesCombined, TriangleAlert } from "lucide-react";
import type { ReactNode } from "react";
import { ChartNotice } from "../../controls/ChartNotice";
import { NoAccount } from "../../controls/NoAccount";
import { useClosedMetaTraders } from "../../controls/use-closed-metatraders";
import { useAccountName, useNameOfAccount } from "../../state/accounts/account-name";
import { useAccountsKnown } from "../../state/accounts/accounts-known";
import { TradeSourceStore } from "../../state/trade-route/trade-source-store";
import { useLasting } from "../../state/use-lasting";
import { useT } from "../../texts";
import { formatAxisTime } from "../../texts/times";
import { Button, EmptyState, Spinner } from "../../ui";
import type { ChartPanelModel } from "../contract";
import styles from "./SourceNotice.module.css";
import { hasCandles, isUncharted } from "./uncharted";
import { useViewSources } from "./view-sources";

/** Explains on the chart why it has no prices, or why candles are missing. */
export function SourceNotice({ chart }: { chart: ChartPanelModel }) {
  const t = useT();
  const closed = useClosedMetaTraders();
  const { cryptoBound, recoveryHint, gapAfter } = chart;
  if (!chart.hasBroker) return <NoBroker />;
  if (chart.lacksSource) {
    // Give both reasons, because nobody knows whether a closed account would have the symbol.
    const hint = [closed, t("chart.noMatchingSourceHint")].filter(Boolean).join(" ");
    return <NoChart title={t("chart.noMatchingSourceTitle")} hint={hint} />;
  }
  if (isUncharted(chart)) return <Uncharted chart={chart} />;
  if (!chart.hasRealCandles) return <Waiting />;
  if (gapAfter) return <Gap after={gapAfter} />;
  return cryptoBound && recoveryHint && <ChartNotice tone="warning">{t(`bitgetRecovery.${recoveryHint}`)}</ChartNotice>;
}

function NoBroker() {
  const known = useAccountsKnown();
  if (known === "coming") return <Waiting />;
  return (
    <Cover>
      <NoAccount known={known} icon={<ChartNoAxesCombined />} text="chart.noBrokerTitle" hint="chart.noBrokerHint" />
    </Cover>
  );
}

function Uncharted({ chart: { overlay, source, isElsewhere } }: { chart: ChartPanelModel }) {
  const t = useT();
  const nameOf = useAccountName();
  const { symbol, timeframe, crypto } = overlay;
  const account = useNameOfAccount(source.viewConnectionId, "");
  const missing = isElsewhere
    ? { src: account, symbol: `${symbol} · ${timeframe}` }
    : { src: crypto.exchangeName, symbol };
  const other = useViewSources(symbol).find((one) => hasCandles(one, symbol, timeframe));
  const show = (id: string | null) => TradeSourceStore.getState().setViewSourceOverride(overlay.panelId, id);
  return (
    <NoChart
      title={t("chart.noChartTitle", missing)}
      hint={t(isElsewhere ? "chart.notLentHint" : "chart.noChartHint")}
      action={
        <>
          {source.hasOverride && <Button onClick={() => show(null)}>{t("chartSource.auto")}</Button>}
          {other && (
            <Button onClick={() => show(other.id)}>{t("chart.showPricesOf", { account: nameOf(other) })}</Button>
          )}
        </>
      }
    />
  );
}

const LONG_MS = 5_000;

/** Says that the chart is loading. If that takes too long, the notice becomes a warning. */
function Waiting() {
  const t = useT();
  const isLong = useLasting(LONG_MS);
  return (
    <ChartNotice tone={isLong ? "warning" : "neutral"} late>
      {isLong ? <TriangleAlert /> : <Spinner />} {t("chart.waitingForSource")}
    </ChartNotice>
  );
}

/** After the computer has slept, the missing candles are usually loaded within this time. */
const LOADED_WITHIN_MS = 6_000;

function Gap({ after }: { after: number }) {
  const t = useT();
  const isLasting = useLasting(LOADED_WITHIN_MS);
  return isLasting && <ChartNotice tone="warning">{t("chart.gapAfter", { time: formatAxisTime(after) })}</ChartNotice>;
}

const NoChart = (state: { title: string; hint: string; action?: ReactNode }) => (
  <Cover>
    <EmptyState icon={<ChartNoAxesCombined />} {...state} />
  </Cover>
);

/** Hides the empty chart, and shows `children` in its place. */
const Cover = ({ children }: { children: ReactNode }) => (
  <>
    <div className={styles.ground} />
    <div className={styles.cover}>{children}</div>
  </>
);
