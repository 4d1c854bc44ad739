/*
 * Draws the card of one coin: its overall weather, a row for each figure, and the patterns if
 * there are any. `weatherRows` turns the coin into rows, and their readings together give the
 * weather in the header, so the header and the rows rest on the same data. Each row shows its own
 * reading as a badge.
 */
import { Cloud, CloudLightning, CloudRain, CloudSun, type LucideIcon, Sun } from "lucide-react";
import { useT } from "../../texts";
import { Badge, Dot } from "../../ui";
import type { CoinWeather } from "./coin-weather";
import styles from "./MarketWeather.module.css";
import { type Weather, type WeatherReading, weatherFromReadings } from "./weather-readings";
import { type WeatherRow, weatherRows } from "./weather-rows";

const ICONS: Readonly<Record<Weather, LucideIcon>> = {
  sonne: Sun,
  sonneWolke: CloudSun,
  wolke: Cloud,
  regen: CloudRain,
  gewitter: CloudLightning,
};

interface Props {
  coin: CoinWeather;
  /**
   * Finished texts, which also serve as React keys, so no text may occur twice.
   */
  patterns: readonly string[];
}

export function CoinWeatherCard({ coin, patterns }: Props) {
  const t = useT();
  const rows = weatherRows(coin, t);
  const weather = weatherFromReadings(rows.map(({ reading }) => reading));
  // Without a weather there is no icon, and the header shows a dash.
  const Icon = weather && ICONS[weather];
  return (
    <article className={styles.card}>
      <header className={styles.head}>
        <h3>{coin.coin}</h3>
        <span className={styles.weather} data-weather={weather} data-tooltip={t("mw.lesartHinweis")}>
          {weather ? t(`mw.lage.${weather}`) : "—"}
          {Icon && <Icon />}
        </span>
      </header>
      {rows.map((row) => (
        <WeatherReadingRow key={row.name} row={row} />
      ))}
      {patterns.length > 0 && (
        <section className={styles.row}>
          <div className={styles.line}>
            <Dot />
            <span>{t("mw.formationen")}</span>
          </div>
          {patterns.map((text) => (
            <p key={text}>{text}</p>
          ))}
        </section>
      )}
    </article>
  );
}

/**
 * `sentence` is a text key and is translated here, while `name` and `value` are shown as they
 * come. A row without a reading has no badge.
 */
function WeatherReadingRow({ row: { name, light, reading, value, sentence } }: { row: WeatherRow }) {
  const t = useT();
  return (
    <section className={styles.row}>
      <div className={styles.line}>
        <Dot tone={light} />
        <span>{name}</span>
        {reading && <ReadingBadge reading={reading} />}
        <b>{value}</b>
      </div>
      <p>{t(sentence)}</p>
    </section>
  );
}

function ReadingBadge({ reading: { lesart, stark } }: { reading: NonNullable<WeatherReading> }) {
  const t = useT();
  const hint = t("mw.lesartHinweis");
  if (lesart === "neutral") return <Badge title={hint}>{t("mw.neutral")}</Badge>;
  // "neutral" has already returned, so whatever is not "bullisch" is shown as falling. A strong
  // reading doubles the arrow, for example " ▲ ▲".
  const isUp = lesart === "bullisch";
  return (
    <Badge tone={isUp ? "up" : "down"} title={hint}>
      {t(isUp ? "mw.eherBullisch" : "mw.eherBaerisch")}
      {(isUp ? " ▲" : " ▼").repeat(stark ? 2 : 1)}
    </Badge>
  );
}
