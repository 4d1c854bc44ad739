/*
 * Shows the market weather with a card for each coin, and lets the user reload it. One hook
 * supplies the data, the fault and the patterns, and the panel picks its content from them. Data
 * takes precedence over a fault, and a fault over the loading state.
 */
import { CloudOff, RefreshCw } from "lucide-react";
import { useToday } from "../../state/use-now";
import { useT } from "../../texts";
import { formatTimeOfDay } from "../../texts/times";
import { EmptyState, IconButton, LoadingState, Notice, Panel, PanelBody, PanelHeader } from "../../ui";
import { CoinWeatherCard } from "./CoinWeatherCard";
import styles from "./MarketWeather.module.css";
import { useMarketWeather } from "./use-market-weather";

/** Shows figures about the crypto market, each explained in plain words. */
export function MarketWeatherPanel() {
  const t = useT();
  const today = useToday();
  // `weather` and `fault` can both be set. The cards then stay visible below a warning, and the
  // empty state appears only if there is a fault and no data.
  const { value: weather, fault, isAsking, patterns, reload } = useMarketWeather();
  return (
    <Panel>
      <PanelHeader
        detail={weather && t("mw.stand", { zeit: formatTimeOfDay(weather.stand, today) })}
        actions={<IconButton label={t("mw.aktualisieren")} icon={<RefreshCw />} busy={isAsking} onClick={reload} />}
      />
      {weather && fault !== null && <Notice tone="warning">{t("mw.fehlerMitDaten")}</Notice>}
      <PanelBody>
        {weather ? (
          <div className={styles.content}>
            {weather.coins.map((coin) => (
              <CoinWeatherCard key={coin.coin} coin={coin} patterns={patterns.get(coin.coin)?.value ?? []} />
            ))}
            <p className={styles.hint}>{t("mw.hinweis")}</p>
          </div>
        ) : fault !== null ? (
          <EmptyState icon={<CloudOff />} title={t("mw.fehlerOhneDaten")} />
        ) : (
          <LoadingState title={t("mw.laedt")} />
        )}
      </PanelBody>
    </Panel>
  );
}
