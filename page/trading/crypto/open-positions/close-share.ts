import type { CryptoFuturesOrderRequest, CryptoPosition, CryptoSymbolRule } from "../../../state/server/crypto-types";
import { t } from "../../../texts";
import { startChartRun } from "../../chart-trading/start-run";
import { tellFault } from "../../commands/tell-outcome";
import { MakerRunStore, makerMode, makerRunKey, recordMakerFailure } from "../../maker/maker-runs";
import { withoutDust } from "../decimal-text";
import { MakerEntryStore } from "../maker-store";
import { type OrderCheck, validateFuturesOrder } from "../order-rules";
import { followRunPrice } from "../panel/pair-prices";
import type { RiskGates } from "../risk/use-risk-gates";
import { type ExchangeCommand, nameOfCommand } from "../sending/exchange-commands";
import { type CommandPress, isWayFree, pressExchangeCommand } from "../sending/send-exchange-command";

/** Half a position or all of it. */
export type Share = 0.5 | 1;

export interface AskedClose {
  panelId: string;
  exchange: string;
  /** As it was when the order was shown. */
  position: CryptoPosition;
  share: Share;
  order: CryptoFuturesOrderRequest;
  rule: CryptoSymbolRule;
}

/** What the section lends, always as new as its last render. */
export interface SectionNow {
  gates: RiskGates;
  positions: readonly CryptoPosition[];
}

/** At the market price. What waits in other orders can't be closed. */
export const closingOrder = (
  { symbol, holdSide, available }: CryptoPosition,
  share: Share,
  rule: CryptoSymbolRule,
): OrderCheck<CryptoFuturesOrderRequest> =>
  validateFuturesOrder({
    symbol,
    side: holdSide,
    action: "close",
    orderType: "market",
    size: withoutDust(available * share),
    leverageAcknowledged: true,
    rule,
  });

/** Sends the order that was shown, or has a maker run fill it where the settings say so. */
export function closeShare(asked: AskedClose, now: () => SectionNow, isWanted = false): void {
  const { panelId, exchange, position, share, order, rule } = asked;
  const { gates, positions } = now();
  if (!positions.some((one) => isSame(one, position))) {
    tellFault(panelId, t("cryptoTrade.err.closePositionChanged"));
    return;
  }
  const flag = gates.communityFlag();
  const command: ExchangeCommand = { kind: "order", request: { ...order, exchange, ...flag } };
  const press: CommandPress = {
    panelId,
    isWanted,
    onWanted: () => closeShare(asked, now, true),
    done: () => `${nameOfCommand(command)}: ${t("positions.kryptoGeschlossen", { anteil: share * 100 })}`,
  };
  const key = makerRunKey(exchange, order.symbol, order.side);
  const mode = makerMode({
    aktiv: MakerEntryStore.getState().e.aktivSchliessen,
    istMarkt: true,
    laeuft: MakerRunStore.getState().laeuft(key),
  });
  if (mode === "normal") return void pressExchangeCommand(command, press);
  if (mode === "maker") {
    if (!isWayFree(command, press)) return;
    const price = followRunPrice({
      exchange,
      pair: order.symbol,
      symbol: order.symbol.replace(/T$/, ""),
      market: "futures",
    });
    if (startChartRun({ exchange, body: order, rule, flag, kurs: price.now, onEnd: price.end })) return;
    price.end();
  }
  recordMakerFailure(key, t("maker.laeuftSchon"), "close", order.size);
  tellFault(panelId, t("maker.laeuftSchon"));
}

/** Neither a later position of the same side nor one of which another amount can be closed by now. */
const isSame = (one: CryptoPosition, other: CryptoPosition) =>
  (["symbol", "holdSide", "cTime", "available"] as const).every((field) => one[field] === other[field]);
