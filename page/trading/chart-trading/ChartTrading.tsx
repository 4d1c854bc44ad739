import { useEffect, useMemo, useRef, useState } from "react";
import type { ChartOverlayProps } from "../../chart/contract";
import { quietly } from "../../chart/kit";
import { useShownLines } from "../../chart/use-shown-lines";
import { toExchangeSymbol } from "../../state/accounts/symbols/crypto-catalogue";
import { useEvent } from "../../state/window-events";
import { usePlaceInSight } from "../../ui";
import { runOfOrder } from "../crypto/acts/take-away";
import { makerRunKey, useRunPrice } from "../crypto/maker/maker-runs";
import { usePairPrices } from "../crypto/positions/pair-prices";
import { useRiskGates } from "../crypto/risk/use-risk-gates";
import styles from "./ChartTrading.module.css";
import { ChartDesk, type DeskView } from "./chart-desk";
import { QuickTradeBar } from "./QuickTradeBar";
import { TradeBox } from "./TradeBox";
import { tradeLines } from "./trade-lines";
import { useAmount } from "./use-amount";
import { useDraftKind } from "./use-draft-kind";

/** Lets the user trade the futures of the chart's symbol, on the chart's exchange. */
export function ChartTrading(chart: ChartOverlayProps) {
  const { exchangeId } = chart.crypto;
  const pair = exchangeId && toExchangeSymbol(chart.symbol, exchangeId, "futures");
  if (!exchangeId || !pair) return null;
  return <PairTrading key={`${exchangeId}|${pair}`} chart={chart} exchange={exchangeId} pair={pair} />;
}

interface Props {
  chart: ChartOverlayProps;
  exchange: string;
  pair: string;
}

function PairTrading({ chart, exchange, pair }: Props) {
  const { panelId, crypto, symbol, exchangeRecord } = chart;
  const { connected, exchangeName, tier } = crypto;
  const amount = useAmount(exchange, symbol);
  const gates = useRiskGates({ exchange, exchangeName, tier, remembers: "page" });
  const all = exchangeRecord((record) => record.positions);
  const positions = useMemo(() => all?.filter((one) => one.symbol === pair && one.size > 0) ?? null, [all, pair]);

  const isShown = usePlaceInSight(panelId);
  const prices = usePairPrices({ exchange, pair: isShown ? pair : null, market: "futures" });

  const view: DeskView = {
    gates,
    unit: amount.unit,
    positions: () => positions,
    prices,
  };
  const latest = useRef(view);
  latest.current = view;
  const [desk] = useState(() => new ChartDesk({ exchange, pair, panelId }, () => latest.current));
  useDeskLife(desk, chart, isShown);
  useEffect(() => desk.choosePosition(), [desk, positions]);
  const { unit, text } = amount;
  const last = useRef({ unit, text });
  useEffect(() => {
    if (last.current.unit !== unit) desk.unitChanged();
    else if (last.current.text !== text) desk.amountChanged();
    last.current = { unit, text };
  }, [desk, unit, text]);

  useEvent("brantel:chart-order", (order) => {
    if (order.panelId !== panelId || !connected) return;
    const preis = typeof order.preis === "number" ? order.preis : undefined;
    if (order.seite === "long" || order.seite === "short") desk.openDraft(order.seite, preis);
    else if (order.seite === "schliessen" && preis !== undefined) desk.closeDraft(preis);
  });

  useTradeLines(desk, chart, { exchange, pair });
  const layer = useScaleWidth(chart);
  return (
    <div ref={layer} className={styles.layer}>
      {connected && <QuickTradeBar desk={desk} amount={amount} chart={chart} />}
      <TradeBox desk={desk} amount={amount} chart={chart} positions={positions} />
      {gates.dialogs}
    </div>
  );
}

/** Keeps `desk` open as long as the chart exists, but reads the exchange's data only while the chart is visible. */
function useDeskLife(desk: ChartDesk, { exchangeRecord }: ChartOverlayProps, isShown: boolean): void {
  useEffect(() => desk.open(), [desk]);
  useEffect(() => (isShown ? desk.followMarket() : undefined), [desk, isShown]);

  const rule = desk.state((state) => state.market.rule);
  useEffect(() => {
    const known = exchangeRecord.getState().rule;
    if (rule && JSON.stringify(rule) !== JSON.stringify(known)) exchangeRecord.setState({ rule });
  }, [rule, exchangeRecord]);
}

function useTradeLines(
  desk: ChartDesk,
  chart: ChartOverlayProps,
  { exchange, pair }: Pick<Props, "exchange" | "pair">,
) {
  const { market, draft, isBusy } = desk.state();
  const [moved, setMoved] = useState<{ id: string; price: number } | null>(null);
  const long = useRunPrice(makerRunKey(exchange, pair, "long"));
  const short = useRunPrice(makerRunKey(exchange, pair, "short"));
  const draftKind = useDraftKind(desk, chart);
  const shown = useMemo(() => {
    const lines = tradeLines({
      market,
      draft,
      draftKind,
      moved,
      makerPrices: { long, short },
      isBusy,
      isOfRun: (line) => runOfOrder({ exchange, symbol: pair }, line) !== undefined,
      onMove: (id, price) => setMoved({ id, price: desk.roundPrice(price) }),
      onMoved: (line, price) => desk.move(line, desk.roundPrice(price)),
      onRemove: (line) => desk.remove(line),
      onDraftMove: (price) => desk.changeDraft((before) => ({ ...before, preis: desk.roundPrice(price) })),
      onDraftRemove: () => desk.dropDraft(),
    });
    return { lines, onDraggingChange: (dragging: boolean) => !dragging && setMoved(null) };
  }, [desk, market, draft, draftKind, moved, long, short, isBusy]);
  useShownLines(chart.exchangeRecord, "futuresOrders", shown);
}

/** Tells the layer how wide the price axis is, so that the layer's elements don't cover the prices. */
function useScaleWidth({ onFrame, chartRef }: ChartOverlayProps) {
  const layer = useRef<HTMLDivElement>(null);
  useEffect(() => {
    let shown = 0;
    return onFrame(() => {
      const width = quietly(() => chartRef.current?.priceScale("right").width()) ?? 0;
      if (width === shown || !layer.current) return;
      shown = width;
      layer.current.style.setProperty("--scale-width", `${width}px`);
    });
  }, [onFrame, chartRef]);
  return layer;
}
