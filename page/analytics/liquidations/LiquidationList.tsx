import { CircleSlash } from "lucide-react";
import { useMemo } from "react";
import type { LiquidationEvent } from "../../feeds/liquidations/liquidation-stream";
import { hasLiquidationFeed, type LiquidationPoint } from "../../feeds/liquidations/liquidations";
import { marketDigits } from "../../feeds/use-known-accounts";
import { type Lookup, useT } from "../../texts";
import { wallTime } from "../../texts/times";
import { type Column, EmptyState, FittingTable, formatPrice, formatShort } from "../../ui";
import { BIG_LIQUIDATION_USDT } from "../heatmap/liquidations/liquidation-heatmap";
import styles from "./Liquidations.module.css";
import type { BufferedLiquidation } from "./liquidation-buffer";
import { type HistogramBucket, liquidationHistogram } from "./liquidation-histogram";
import { LINE_TEXTS, type LiquidationLine } from "./use-liquidations";

const SHOWN_EVENTS = 50;
const HIDDEN_FIRST = ["qty", "price", "time"];

interface Props {
  symbol: string;
  own: readonly LiquidationPoint[];
  market: readonly BufferedLiquidation[];
  line: LiquidationLine;
}

/** Shows at which prices the symbol's positions were liquidated, and the newest liquidations of the whole market. */
export function LiquidationList({ symbol, own, market, line }: Props) {
  const t = useT();
  const columns = useMemo(() => columnsIn(t), [t]);
  const rows = useMemo(() => market.slice(-SHOWN_EVENTS).sort((one, other) => other.ts - one.ts), [market]);
  return (
    <>
      <section className={styles.upper}>
        <div className={styles.caption}>
          <span>
            {t("liq.heatmap")} · {symbol}
          </span>
          <LegendSwatch side="long" label={t("liq.long")} />
          <LegendSwatch side="short" label={t("liq.short")} />
        </div>
        <Histogram symbol={symbol} own={own} line={line} />
      </section>
      <section className={styles.lower}>
        <FittingTable
          label={t("liq.title")}
          columns={columns}
          hiddenFirst={HIDDEN_FIRST}
          rows={rows}
          rowKey={({ id }) => String(id)}
          rowClass={({ notionalUsdt }) => ((notionalUsdt ?? 0) >= BIG_LIQUIDATION_USDT ? styles.large : undefined)}
          empty={<EmptyState title={t(line === "open" ? "liq.waiting" : LINE_TEXTS[line])} />}
        />
      </section>
      <footer className={styles.summary}>{t(hasLiquidationFeed(symbol) ? "liq.recordedToo" : "liq.bufferOnly")}</footer>
    </>
  );
}

const LegendSwatch = ({ side, label }: { side: LiquidationPoint["side"]; label: string }) => (
  <span className={styles.swatch} data-side={side}>
    {label}
  </span>
);

function Histogram({ symbol, own, line }: Omit<Props, "market">) {
  const t = useT();
  const histogram = useMemo(() => liquidationHistogram(own), [own]);
  if (!hasLiquidationFeed(symbol))
    return <EmptyState icon={<CircleSlash />} title={t("liq.notAvailable", { symbol })} />;
  if (!histogram)
    return <EmptyState title={line === "open" ? t("liq.waitingSymbol", { symbol }) : t(LINE_TEXTS[line])} />;
  return (
    <div className={styles.histogram}>
      {histogram.buckets.toReversed().map((bucket) => (
        <div key={bucket.priceMid} className={styles.bucket}>
          <span>{formatPrice(bucket.priceMid, marketDigits(symbol, bucket.priceMid))}</span>
          {bucket.total > 0 && <Bar bucket={bucket} maxTotal={histogram.maxTotal} />}
        </div>
      ))}
    </div>
  );
}

function Bar({ bucket: { long, short, total }, maxTotal }: { bucket: HistogramBucket; maxTotal: number }) {
  const [sum, longs, shorts] = [total, long, short].map((usd) => formatShort(usd));
  return (
    <span
      className={styles.bar}
      style={{ width: `${(total / maxTotal) * 100}%` }}
      data-tooltip={`${sum} USDT · Long ${longs} / Short ${shorts}`}
    >
      <span data-side="long" style={{ flexGrow: long }} />
      <span data-side="short" style={{ flexGrow: short }} />
    </span>
  );
}

const times = new Intl.DateTimeFormat("de-DE", {
  hour: "2-digit",
  minute: "2-digit",
  second: "2-digit",
  timeZone: "UTC",
});

function columnsIn(t: Lookup): Column<LiquidationEvent>[] {
  return [
    { id: "time", header: t("liq.time"), width: 70, cell: ({ ts }) => times.format(wallTime(ts)) },
    {
      id: "instrument",
      header: t("liq.instrument"),
      width: 100,
      cell: ({ instFamily, instId }) => <span data-tooltip={instId}>{instFamily}</span>,
    },
    {
      id: "side",
      header: t("liq.side"),
      width: 70,
      cell: ({ side }) => (
        <span className={styles.side} data-side={side}>
          {t(side === "long" ? "liq.long" : "liq.short")}
        </span>
      ),
    },
    {
      id: "qty",
      header: t("liq.qty"),
      width: 80,
      align: "right",
      cell: ({ qty, contracts }) =>
        qty === null ? `${formatShort(contracts)} ${t("liq.contracts")}` : formatShort(qty),
    },
    {
      id: "price",
      header: t("liq.price"),
      width: 90,
      align: "right",
      cell: ({ instId, price }) => formatPrice(price, marketDigits(instId, price)),
    },
    {
      id: "notional",
      header: t("liq.notional"),
      width: 80,
      align: "right",
      cell: ({ notionalUsdt }) => (notionalUsdt === null ? "—" : formatShort(notionalUsdt)),
    },
  ];
}
