import { useEffect, useRef, useState } from "react";
import { useT } from "../../../texts";
import { formatShortDateTime } from "../../../texts/times";
import { Button, formatPrice, formatUsdShort, Notice, Select, type Tone } from "../../../ui";
import { BACKTEST_DAYS, type Backtest, type BacktestTrade, fetchBacktest } from "./backtest";
import styles from "./WhaleAutomation.module.css";

export function WhaleBacktest() {
  const t = useT();
  const [days, setDays] = useState(14);
  const { result, isRunning, hasFailed, run } = useBacktest();
  return (
    <section className={styles.form} aria-label={t("walAuto.backtestTitel")}>
      <div className={styles.line}>
        <h4>{t("walAuto.backtestTitel")}</h4>
        <Select
          label={t("walAuto.backtestTitel")}
          hideLabel
          value={days}
          options={BACKTEST_DAYS.map((value) => ({ value, label: t("walAuto.backtestTage", { tage: value }) }))}
          onChange={(value) => {
            setDays(value);
            if (result || isRunning) void run(value);
          }}
        />
        <Button busy={isRunning} busyText={t("walAuto.backtestLaeuft")} onClick={() => void run(days)}>
          {t("walAuto.backtestStart")}
        </Button>
      </div>
      {hasFailed && <Notice tone="danger">{t("walAuto.backtestFehler")}</Notice>}
      {result && <Result result={result} />}
    </section>
  );
}

/** Runs backtests. Only the result of the last one that was started is shown. */
function useBacktest() {
  const [result, setResult] = useState<Backtest | null>(null);
  const [state, setState] = useState<"idle" | "running" | "failed">("idle");
  const newest = useRef(0);
  useEffect(() => () => void newest.current++, []);
  const run = async (days: number) => {
    const own = ++newest.current;
    setState("running");
    const found = await fetchBacktest(days).catch(() => null);
    if (own !== newest.current) return;
    if (found) setResult(found);
    setState(found ? "idle" : "failed");
  };
  return { result, isRunning: state === "running", hasFailed: state === "failed", run };
}

function Result({ result }: { result: Backtest }) {
  const t = useT();
  const { summeGvUsd, einsatzUsd, hebel, schwelleUsd, minTrades, maxTradesTag, trades, ...counts } = result;
  const { tage, halteMinuten, liquidiert, wegenTageslimit, gebuehrenUsd } = counts;
  return (
    <>
      <p>
        <b className={styles.result} data-tone={toneOf(summeGvUsd)}>
          {(summeGvUsd > 0 ? "+" : "") + formatUsdShort(summeGvUsd)}
        </b>{" "}
        {t("walAuto.backtestZusammenfassung", { tage, einsatz: formatUsdShort(einsatzUsd), halte: halteMinuten })}
      </p>
      <p>
        {t("walAuto.backtestPositionsgroesse", { positionsgroesse: formatUsdShort(einsatzUsd * hebel), hebel })} ·{" "}
        <span className={styles.result} data-tone="down">
          {t("walAuto.backtestLiquidiert", { liquidiert })}
        </span>
      </p>
      <p className={styles.note}>
        {t("walAuto.backtestBilanz", {
          ...counts,
          tageslimit: wegenTageslimit,
          gebuehren: formatUsdShort(gebuehrenUsd),
        })}
      </p>
      <ul className={styles.trades}>
        {trades.map((trade, at) => (
          <Trade key={at} trade={trade} />
        ))}
      </ul>
      <p className={styles.note}>
        {t("walAuto.backtestKriterien", {
          schwelle: formatUsdShort(schwelleUsd),
          minTrades,
          maxTrades: maxTradesTag,
        })}
        <br />
        {t("walAuto.backtestHinweis")}
      </p>
    </>
  );
}

function Trade({ trade }: { trade: BacktestTrade }) {
  const { signalZeit, coin, richtung, ballungTrades, ballungUsd, gvUsd, gvProzent } = trade;
  return (
    <li>
      <span>{formatShortDateTime(signalZeit)}</span>
      <span>
        {coin} {richtung === "long" ? "Long" : "Short"}
      </span>
      <span>
        {ballungTrades}× {formatUsdShort(ballungUsd)}
      </span>
      <span className={styles.result} data-tone={toneOf(gvUsd)}>
        {signed(gvUsd)} $ ({signed(gvProzent)}%)
      </span>
    </li>
  );
}

const signed = (value: number) => (value > 0 ? "+" : "") + formatPrice(value, 2);

const toneOf = (result: number): Tone | undefined => (result === 0 ? undefined : result > 0 ? "up" : "down");
