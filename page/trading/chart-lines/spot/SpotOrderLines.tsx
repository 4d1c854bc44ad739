import { useEffect, useState } from "react";
import type { ChartOverlayProps } from "../../../chart/contract";
import { withAge } from "../../../chart/line-groups";
import { useShownLines } from "../../../chart/use-shown-lines";
import { tradedCoinOf } from "../../../feeds/base-coin";
import { toExchangeSymbol } from "../../../state/accounts/symbols/crypto-catalogue";
import { roundToDigits } from "../../../state/numbers";
import { SettingsStore } from "../../../state/settings-store";
import { useT } from "../../../texts";
import { formatMoney, usePlaceInSight } from "../../../ui";
import { CommandsStore, runningAt } from "../../commands/running-commands";
import { moveOrder } from "../../crypto/acts/move-order";
import { takeAway } from "../../crypto/acts/take-away";
import { formatCryptoPrice } from "../../crypto/figures";
import { usePairPrices } from "../../crypto/positions/pair-prices";
import { useRiskGates } from "../../crypto/risk/use-risk-gates";
import { accountOf } from "../../crypto/sending/exchange-commands";
import { type AskedChange, ChangeQuestion } from "./ChangeQuestion";
import { OrdersHint } from "./OrdersHint";
import { movedCoins, waitingCoins } from "./spot-changes";
import { type SpotLinesInput, spotLines } from "./spot-lines";
import type { SpotOrder } from "./spot-orders";
import { type SpotPair, useSpotNews } from "./use-spot-news";

/** Shows the symbol's open spot orders and the user's average purchase price, while the chart is visible. */
export function SpotOrderLines(chart: ChartOverlayProps) {
  const { exchangeId } = chart.crypto;
  const pair = exchangeId && toExchangeSymbol(chart.symbol, exchangeId, "spot");
  const isShown = usePlaceInSight(chart.panelId);
  if (!exchangeId || !pair || !isShown) return null;
  return <PairOrders key={`${exchangeId}|${pair}`} chart={chart} exchange={exchangeId} pair={pair} />;
}

function PairOrders({ chart, exchange, pair }: SpotPair & { chart: ChartOverlayProps }) {
  const { panelId, digits, symbol, crypto, exchangeRecord } = chart;
  const t = useT();
  const news = useSpotNews({ exchange, pair });
  const running = CommandsStore((state) => state.running);
  const asksFirst = SettingsStore((state) => state.cryptoOrderMoveConfirm);
  const { exchangeName, tier } = crypto;
  const gates = useRiskGates({ exchange, exchangeName, tier, remembers: "page" });
  const [question, setQuestion] = useState<AskedChange | null>(null);
  const [dragged, setDragged] = useState<SpotLinesInput["dragged"]>(null);

  const { orders, fault: whyOld, rule, average } = news;
  const hasOrders = orders?.ok === true && orders.orders.length > 0;
  const prices = usePairPrices({ exchange, pair: hasOrders ? pair : null, market: "spot" });
  const priceDigits = Math.max(digits, rule?.pricePrecision ?? 0);
  const price = (value: number) => formatCryptoPrice(value, priceDigits);
  const sendable = (value: number) => roundToDigits(value, rule?.pricePrecision ?? digits);
  const place = { exchange, pair };
  const ask = (change: AskedChange) => {
    if (asksFirst || change.isAtOnce !== false) setQuestion(change);
    else change.yes();
  };
  const move = (order: SpotOrder, newPrice: number) =>
    // `tier` says whether the exchange is verified. Move no order while that is unknown, because the server might
    // reject the new order after the old one was cancelled.
    moveOrder(tier ? movedCoins(place, order, newPrice, price) : t("cryptoLevelLines.exchangeStatusUnavailable"), {
      panelId,
      gates,
      prices,
      ask: (_, yes, isAtOnce) => ask({ order, newPrice, isAtOnce, yes }),
    });
  const cancel = (order: SpotOrder) =>
    takeAway(waitingCoins(place, order, price), {
      place: "the X of coins that are offered",
      panelId,
      ask: (yes) => ask({ order, newPrice: null, isAtOnce: false, yes }),
    });
  const spot = orders?.ok
    ? spotLines({
        orders: orders.orders,
        average,
        price,
        money: (value) => formatMoney(value, 0),
        canMove: rule !== null && whyOld === null,
        isBusy: (ticket) => runningAt({ running }, { account: accountOf(exchange), ticket }) !== undefined,
        dragged,
        t,
        onDrag: ({ orderId }, to) => setDragged({ orderId, price: sendable(to) }),
        onMove: (order, to) => move(order, sendable(to)),
        onCancel: cancel,
      })
    : [];
  useShownLines(exchangeRecord, "spot", {
    lines: withAge({ spot }, whyOld !== null),
    onDraggingChange: (dragging) => dragging || setDragged(null),
  });

  const isUnknown = orders?.ok === false;
  // If the list of orders is invalid, the order that the user is being asked about may have changed. So close the
  // question.
  useEffect(() => {
    if (isUnknown) setQuestion(null);
  }, [isUnknown]);
  return (
    <>
      {(!orders || whyOld) && <OrdersHint fault={whyOld} />}
      {question && (
        <ChangeQuestion
          change={question}
          coin={tradedCoinOf(symbol)}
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
