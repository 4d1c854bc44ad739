import { LinkGroupDot } from "../../controls/LinkGroupDot";
import { marketDigits, usePriceAccount } from "../../feeds/use-known-accounts";
import { useLinkedSymbol, useLinkedTimeframe } from "../../state/workspace/panel-links";
import { useT } from "../../texts";
import { formatShortDateTime } from "../../texts/times";
import { Badge, ErrorState, formatPrice, LoadingState, Panel, PanelBody, PanelHeader } from "../../ui";
import styles from "./AiForecastPanel.module.css";
import type { Forecast } from "./forecast";
import { useForecast } from "./use-forecast";

interface Props {
  panelId?: string;
  /** The initial symbol. It is used until the panel's link group has a symbol. */
  symbol?: string;
}

/** Shows the price that the server's model expects in a few candles. */
export function AiForecastPanel({ panelId = "ai", symbol: first = "XAUUSD" }: Props) {
  const t = useT();
  const { symbol } = useLinkedSymbol(panelId, first);
  const { timeframe } = useLinkedTimeframe(panelId, "H1");
  const account = usePriceAccount(panelId, symbol);
  const { forecast, failure, again } = useForecast(panelId, symbol, timeframe);
  return (
    <Panel>
      <PanelHeader
        title={[t("ai.forecast"), symbol, timeframe].join(" · ")}
        actions={
          <>
            {forecast && <Badge tone="accent">{`${forecast.confidence}% · ${t("ai.confidence")}`}</Badge>}
            <LinkGroupDot panelId={panelId} />
          </>
        }
      />
      <PanelBody>
        {failure ? (
          <ErrorState title={t(failure)} onRetry={again} retryLabel={t("common.tryAgain")} />
        ) : forecast ? (
          <Expected forecast={forecast} digits={marketDigits(symbol, forecast.lastClose, account)} />
        ) : (
          <LoadingState title={t("ai.loading")} />
        )}
      </PanelBody>
    </Panel>
  );
}

function Expected({ forecast, digits }: { forecast: Forecast; digits: number }) {
  const t = useT();
  const { expected, lower, upper, lastClose, backend, madeAt } = forecast;
  const price = (value: number) => formatPrice(value, digits);
  return (
    <div className={styles.content}>
      <dl className={styles.prices}>
        <div className={styles.expected}>
          <dt>{t("ai.expected")}</dt>
          <dd>{price(expected)}</dd>
        </div>
        <div>
          <dt>{t("ai.range")}</dt>
          <dd>{`${price(lower)} – ${price(upper)}`}</dd>
        </div>
        <div>
          <dt>{t("ai.lastClose")}</dt>
          <dd>{price(lastClose)}</dd>
        </div>
      </dl>
      <div className={styles.band} aria-hidden />
      <footer className={styles.footer}>
        <bdi>{t("ai.modelLabel", { backend })}</bdi>
        {` · ${formatShortDateTime(madeAt)} · ${t("ai.disclaimer")}`}
      </footer>
    </div>
  );
}
