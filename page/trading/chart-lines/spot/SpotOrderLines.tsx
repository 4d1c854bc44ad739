import { useEffect, useRef, useState } from "react";
import type { ChartOverlayProps } from "../../../chart/contract";
import { useShownLines } from "../../../chart/use-shown-lines";
import { toExchangeSymbol } from "../../../state/accounts/symbols/crypto-catalogue";
import { roundToDigits } from "../../../state/numbers";
import { SettingsStore } from "../../../state/settings-store";
import { useT } from "../../../texts";
import { formatMoney, usePlaceInSight } from "../../../ui";
import { CommandsStore, runningAt } from "../../commands/running-commands";
import { tellFault } from "../../commands/tell-outcome";
import { takeAway } from "../../crypto/acts/take-away";
import { formatCryptoPrice } from "../../crypto/figures";
import { useRiskGates } from "../../crypto/risk/use-risk-gates";
import { accountOf } from "../../crypto/sending/exchange-commands";
import { type AskedChange, ChangeQuestion } from "./ChangeQuestion";
import { OrdersHint } from "./OrdersHint";
import { cancelledText, faultOf, moveSpotOrder, type SpotMove, spotCancel } from "./spot-changes";
import { spotLines } from "./spot-lines";
import type { SpotOrder } from "./spot-orders";
import { refreshSpotOrders, type SpotPair, useSpotNews } from "./use-spot-news";

/** The open spot orders of the chart's symbol and what its coins cost, while the chart is seen. */
export function SpotOrderLines(chart: ChartOverlayProps) {
  const { connected, exchangeId } = chart.crypto;
  const pair = exchangeId && toExchangeSymbol(chart.symbol, exchangeId, "spot");
  const isShown = usePlaceInSight(chart.panelId);
  if (!connected || !exchangeId || !pair || !isShown) return null;
  return <PairOrders key={`${exchangeId}|${pair}`} chart={chart} exchange={exchangeId} pair={pair} />;
}

function PairOrders({ chart, exchange, pair }: SpotPair & { chart: ChartOverlayProps }) {
  const { panelId, digits, symbol, crypto, exchangeRecord } = chart;
  const t = useT();
  const news = useSpotNews({ exchange, pair });
  const latest = useRef(news);
  latest.current = news;
  const running = CommandsStore((state) => state.running);
  const asksFirst = SettingsStore((state) => state.cryptoOrderMoveConfirm);
  const gates = useRiskGates({ exchange, exchangeName: crypto.exchangeName, tier: crypto.tier, remembers: "page" });
  const [question, setQuestion] = useState<AskedChange | null>(null);

  const { orders, rule, average } = news;
  const priceDigits = Math.max(digits, rule?.pricePrecision ?? 0);
  const price = (value: number) => formatCryptoPrice(value, priceDigits);
  const road = { exchange, pair, panelId, price, news: () => latest.current, flag: gates.communityFlag };
  const refresh = () => refreshSpotOrders(road);
  const ask = (change: AskedChange) =>
    gates.withCommunityAck(() => {
      if (asksFirst) setQuestion(change);
      else change.yes();
    }, refresh);
  const move = (change: SpotMove) => {
    const fault =
      faultOf(change, latest.current) ?? (crypto.tier ? null : t("cryptoLevelLines.exchangeStatusUnavailable"));
    if (!fault) return ask({ ...change, yes: () => void moveSpotOrder(change, road) });
    tellFault(panelId, fault);
    refresh();
  };
  const cancel = (order: SpotOrder) =>
    takeAway(
      { cancel: spotCancel(road, order), done: cancelledText(order, price) },
      { panelId, ask: (yes) => ask({ order, newPrice: null, yes }) },
    );
  const spot = orders?.ok
    ? spotLines({
        orders: orders.orders,
        average,
        price,
        money: (value) => formatMoney(value, 0),
        hasRule: rule !== null,
        isBusy: (ticket) => runningAt({ running }, { account: accountOf(exchange), ticket }) !== undefined,
        t,
        onMove: (order, to) => move({ order, newPrice: roundToDigits(to, rule?.pricePrecision ?? digits) }),
        onCancel: cancel,
      })
    : [];
  useShownLines(exchangeRecord, "spot", { lines: { spot } });

  const isUnknown = orders?.ok === false;
  // What it asked about may have changed until it is known again.
  useEffect(() => {
    if (isUnknown) setQuestion(null);
  }, [isUnknown]);
  return (
    <>
      {!orders?.ok && <OrdersHint fault={orders?.grund} />}
      {question && (
        <ChangeQuestion
          change={question}
          coin={symbol.replace(/USD.*$/i, "").toUpperCase()}
          price={price}
          onCancel={() => setQuestion(null)}
          onConfirm={() => {
            setQuestion(null);
            question.yes();
          }}
        />
      )}
      {gates.dialogs}
    </>
  );
}
