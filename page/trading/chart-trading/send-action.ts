import type { CryptoFuturesOrderRequest, CryptoSymbolRule } from "../../state/server/crypto-types";
import { t } from "../../texts";
import { formatPrice } from "../../ui";
import { tellFault, tellOutcome } from "../commands/tell-outcome";
import { makerRunKey, textOfHeld } from "../crypto/maker/maker-runs";
import { MakerEntryStore } from "../crypto/maker-store";
import { type OrderCheck, validateFuturesOrder, validatePlanOrder } from "../crypto/order-rules";
import { type ExchangeCommand, type ExchangeOutcome, nameOfCommand } from "../crypto/sending/exchange-commands";
import { type CommandPress, pressExchangeAction, pressExchangeCommand } from "../crypto/sending/send-exchange-command";
import { startOrderRun } from "../crypto/sending/start-order-run";
import { executionText, kaufText, type SentAction, sideText } from "./actions";

export interface TradeRoad extends Pick<CommandPress, "panelId" | "isWanted" | "onWanted" | "lastLook"> {
  exchange: string;
  pair: string;
  /** Null while unknown. */
  rule: CryptoSymbolRule | null;
  /** What requests say of a community exchange. */
  flag: { unverified_acknowledged?: true };
}

type Sent = Promise<ExchangeOutcome | null>;

/** Sends what the user has confirmed and tells what became of it. Null when nothing was sent; he then knows why. */
export function sendChartAction(action: SentAction, road: TradeRoad): Sent {
  const { pair: symbol, rule } = road;
  const price = (value: number) => formatPrice(value, rule?.pricePrecision);
  if (!rule) return refused(road, t("chartHandel.regelFehlt"));
  const order = { symbol, leverageAcknowledged: true, rule };
  switch (action.art) {
    case "handeln": {
      const { seite, weg, menge } = action;
      const check = validateFuturesOrder({ ...order, side: seite, action: "open", orderType: "market", size: menge });
      return weg === "guenstig"
        ? run(road, rule, check, "chartHandel.guenstigGestartet", t(`chartHandel.${seite}`))
        : market(road, check, "chartHandel.schnellGesendet", t(`chartHandel.${seite}`));
    }
    case "setzen": {
      const { seite, preis, menge } = action;
      const terms = { side: seite, action: "open", orderType: "limit", size: menge, price: preis } as const;
      return place(road, orderCommand(road, validateFuturesOrder({ ...order, ...terms }), "aktiv"), () =>
        t("chartOrder.gesetzt", { seite: kaufText(seite), preis: price(preis) }),
      );
    }
    case "schliessen": {
      const { holdSide, preis, menge, prozent } = action;
      const terms = { side: holdSide, action: "close", orderType: "limit", size: menge, price: preis } as const;
      return place(road, orderCommand(road, validateFuturesOrder({ ...order, ...terms }), "aktivSchliessen"), () =>
        t("chartOrder.schliessGesetzt", { prozent, seite: sideText(holdSide), preis: price(preis) }),
      );
    }
    case "planSetzen": {
      const { seite, aktion, trigger, menge, ausfuehrung } = action;
      const terms = { side: seite, action: aktion, orderType: ausfuehrung, size: menge, triggerPrice: trigger };
      return place(road, planCommand(road, validatePlanOrder({ ...order, ...terms })), () =>
        t("chartOrder.planGesetzt", { preis: price(trigger), art: executionText(ausfuehrung) }),
      );
    }
  }
}

type Checked = OrderCheck<ExchangeCommand>;
type FuturesRequest = CryptoFuturesOrderRequest & { exchange: string };

const requestOf = ({ exchange, flag }: TradeRoad, body: CryptoFuturesOrderRequest): FuturesRequest => ({
  ...body,
  exchange,
  ...flag,
});

function orderCommand(
  road: TradeRoad,
  check: OrderCheck<CryptoFuturesOrderRequest>,
  makerSetting?: "aktiv" | "aktivSchliessen",
): Checked {
  if (!check.ok) return check;
  const force = makerSetting && MakerEntryStore.getState().e[makerSetting] ? { force: "post_only" } : {};
  return { ok: true, body: { kind: "order", request: { ...requestOf(road, check.body), ...force } } };
}

const planCommand = ({ exchange, flag }: TradeRoad, check: ReturnType<typeof validatePlanOrder>): Checked =>
  check.ok ? { ok: true, body: { kind: "plan", request: { ...check.body, exchange, ...flag } } } : check;

async function refused({ panelId }: TradeRoad, text: string): Promise<null> {
  tellFault(panelId, text, null);
  return null;
}

const errorText = (key: string) => t(`cryptoTrade.err.${key}`, key);

/** On a chart a failure stays until it was read. */
const press = (road: TradeRoad, command: ExchangeCommand, done: () => string): Sent =>
  pressExchangeCommand(command, { ...road, done, failed: ({ message }) => message });

const place = (road: TradeRoad, check: Checked, done: () => string): Sent =>
  check.ok ? press(road, check.body, done) : refused(road, errorText(check.errorKey));

const market = (road: TradeRoad, check: OrderCheck<CryptoFuturesOrderRequest>, done: string, seite: string): Sent =>
  place(road, orderCommand(road, check), () => t(done, { seite, menge: check.ok ? check.body.size : "" }));

function run(
  road: TradeRoad,
  rule: CryptoSymbolRule,
  check: OrderCheck<CryptoFuturesOrderRequest>,
  done: string,
  seite: string,
): Sent {
  if (!check.ok) return refused(road, errorText(check.errorKey));
  const request = requestOf(road, check.body);
  const command = { kind: "order", request } as const;
  return pressExchangeAction(command, road, async () => {
    if (!startOrderRun({ request, pricePrecision: rule.pricePrecision }))
      return refused(road, textOfHeld(makerRunKey(request.exchange, request.symbol, request.side)));
    const started = { result: "done", message: "" } as const;
    const text = t(done, { seite, menge: request.size });
    tellOutcome({ id: "", name: nameOfCommand(command), panelId: road.panelId }, started, { text });
    return started;
  });
}
