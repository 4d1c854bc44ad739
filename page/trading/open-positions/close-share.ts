import type { CryptoFuturesOrderRequest, CryptoPosition, CryptoSymbolRule } from "../../state/server/crypto-types";
import { t } from "../../texts";
import { tellFault } from "../commands/tell-outcome";
import { withoutDust } from "../crypto/decimal-text";
import { MakerEntryStore } from "../crypto/maker-store";
import { mayRunToClose } from "../crypto/order-rules";
import { ruleOf } from "../crypto/pair/kept-rules";
import type { RiskGates } from "../crypto/risk/use-risk-gates";
import { closingOrder, pressClose } from "../crypto/sending/close-order";
import { nameOfCommand } from "../crypto/sending/exchange-commands";
import { startOrderRun } from "../crypto/sending/start-order-run";

/** Half a position or all of it. */
export type Share = 0.5 | 1;

export interface ShareClose {
  panelId: string;
  exchange: string;
  /** As it was when the order was shown. */
  position: CryptoPosition;
  order: CryptoFuturesOrderRequest;
}

/** What the section lends, always as new as its last render. */
export interface SectionNow {
  gates: RiskGates;
  positions: readonly CryptoPosition[];
}

/** What waits in other orders can't be closed. */
export const closingShare = (position: CryptoPosition, share: Share, rule: CryptoSymbolRule | null) =>
  closingOrder(position, withoutDust(position.available * share), rule);

/** Of the whole position, a part of which other orders may hold. */
export const percentOf = ({ size }: CryptoPosition, closed: number): number => Math.round((closed / size) * 100);

/** Sends the order that was shown, or has a maker run fill it where the settings say so. */
export function closeShare(asked: ShareClose, now: () => SectionNow, isWanted = false): void {
  const { panelId, exchange, position, order } = asked;
  const { gates, positions } = now();
  if (!positions.some((one) => isSame(one, position))) {
    tellFault(panelId, t("cryptoTrade.err.closePositionChanged"));
    return;
  }
  const request = { ...order, exchange, ...gates.communityFlag() };
  const { cTime } = position;
  const rule = ruleOf(exchange, order.symbol, "futures");
  void pressClose({
    request,
    position,
    asMaker: MakerEntryStore.getState().e.aktivSchliessen && mayRunToClose(rule),
    startRun: () => startOrderRun({ request, pricePrecision: rule?.pricePrecision, cTime }) !== null,
    panelId,
    isWanted,
    onWanted: () => closeShare(asked, now, true),
    done: () =>
      `${nameOfCommand({ kind: "order", request })}: ${t("positions.kryptoGeschlossen", { anteil: percentOf(position, Number(order.size)) })}`,
  });
}

/** Neither a later position of the same side nor one of which another amount can be closed by now. */
const isSame = (one: CryptoPosition, other: CryptoPosition) =>
  (["symbol", "holdSide", "cTime", "available"] as const).every((field) => one[field] === other[field]);
