import type { CryptoFuturesOrderRequest, CryptoSymbolRule } from "../../state/server/crypto-types";
import { t } from "../../texts";
import { formatPrice } from "../../ui";
import { tellFault } from "../commands/tell-outcome";
import { placeOrder } from "../crypto/acts/place-order";
import { MakerEntryStore } from "../crypto/maker-store";
import { checkedAs, type OrderCheck, validateFuturesOrder, validatePlanOrder } from "../crypto/order-rules";
import type { ExchangeOutcome, OrderCommand, PlanCommand } from "../crypto/sending/exchange-commands";
import { executionText, kaufText, type SentAction, sideText } from "./actions";

export interface SendOptions extends Omit<Parameters<typeof placeOrder>[1], "done" | "failed" | "isMaker"> {
  exchange: string;
  pair: string;
  /** The exchange's rules for orders of the pair, such as the price and size steps. Null while they are unknown. */
  rule: CryptoSymbolRule | null;
  /** Tells the server that the user has accepted the risks of an unverified exchange. Empty for verified exchanges. */
  flag: { unverified_acknowledged?: true };
}

type Sent = Promise<ExchangeOutcome | null>;

/**
 * Sends an order from the chart, and shows the outcome. Returns null if nothing was sent. In this case, the user was
 * told the reason, or is asked whether to send the order anyway.
 */
export async function sendChartAction(action: SentAction, road: SendOptions): Sent {
  const { pair: symbol, rule } = road;
  const price = (value: number) => formatPrice(value, rule?.pricePrecision);
  if (!rule) {
    tellFault(road.panelId, t("chartHandel.regelFehlt"), null);
    return null;
  }
  const order = { symbol, leverageAcknowledged: true, rule };
  switch (action.art) {
    case "handeln": {
      const { seite, weg, menge } = action;
      const check = validateFuturesOrder({ ...order, side: seite, action: "open", orderType: "market", size: menge });
      const values = { seite: t(`chartHandel.${seite}`), menge: check.ok ? check.body.size : "" };
      const done = () => t("chartHandel.schnellGesendet", values);
      return placeOrder(orderCommand(road, check), { ...road, done, isMaker: weg === "guenstig" });
    }
    case "setzen": {
      const { seite, preis, menge } = action;
      const terms = { side: seite, action: "open", orderType: "limit", size: menge, price: preis } as const;
      return placeOrder(orderCommand(road, validateFuturesOrder({ ...order, ...terms }), "aktiv"), {
        ...road,
        done: () => t("chartOrder.gesetzt", { seite: kaufText(seite), preis: price(preis) }),
      });
    }
    case "schliessen": {
      const { holdSide, preis, menge, prozent } = action;
      const terms = { side: holdSide, action: "close", orderType: "limit", size: menge, price: preis } as const;
      return placeOrder(orderCommand(road, validateFuturesOrder({ ...order, ...terms }), "aktivSchliessen"), {
        ...road,
        done: () => t("chartOrder.schliessGesetzt", { prozent, seite: sideText(holdSide), preis: price(preis) }),
      });
    }
    case "planSetzen": {
      const { seite, aktion, trigger, menge, ausfuehrung } = action;
      const terms = { side: seite, action: aktion, orderType: ausfuehrung, size: menge, triggerPrice: trigger };
      const { exchange, flag } = road;
      const plan = checkedAs(
        validatePlanOrder({ ...order, ...terms }),
        (checked): PlanCommand => ({ kind: "plan", request: { ...checked, exchange, ...flag } }),
      );
      return placeOrder(plan, {
        ...road,
        done: () => t("chartOrder.planGesetzt", { preis: price(trigger), art: executionText(ausfuehrung) }),
      });
    }
  }
}

function orderCommand(
  { exchange, flag }: SendOptions,
  check: OrderCheck<CryptoFuturesOrderRequest>,
  makerSetting?: "aktiv" | "aktivSchliessen",
): OrderCheck<OrderCommand> {
  const force = makerSetting && MakerEntryStore.getState().e[makerSetting] ? { force: "post_only" } : {};
  return checkedAs(check, (order) => ({ kind: "order", request: { ...order, exchange, ...flag, ...force } }));
}
