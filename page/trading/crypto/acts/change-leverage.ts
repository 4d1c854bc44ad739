import { isRecord } from "../../../../src/page-api/is-record";
import type { LeverageRequest } from "../../../state/server/crypto-types";
import { t } from "../../../texts";
import { tellFault } from "../../commands/tell-outcome";
import { marginModeOf } from "../liquidation/planned-liquidation";
import { accountLeverage, chosenLeverage, hasSameMarginMode } from "../panel/crypto-ticket";
import { type DeskNow, tellError } from "../panel/order-desk";
import type { ExchangeOutcome } from "../sending/exchange-commands";
import { pressExchangeCommand } from "../sending/send-exchange-command";

type Change = Pick<LeverageRequest, "leverage" | "marginMode" | "preserve_leverage">;

/** Sets the leverage that the user has chosen in the panel. */
export function applyLeverage(desk: DeskNow): void {
  const { source } = desk();
  if (!source) return;
  const leverage = chosenLeverage(source);
  // The command also sets the margin mode. So it must name the account's current mode, and can't be sent without it.
  const marginMode = marginModeOf(source.account?.marginMode);
  if (marginMode === null) return void tellError(source.panelId, "leverageUnknown");
  change(desk, { leverage, marginMode }, ({ reply }) => {
    const told = isRecord(reply?.leverage) ? Number(reply.leverage.long) : 0;
    return t("cryptoTrade.leverageSet", { lev: told > 0 ? told : leverage });
  });
}

export function changeMarginMode(desk: DeskNow, marginMode: "crossed" | "isolated"): void {
  const { source } = desk();
  if (!source || marginModeOf(source.account?.marginMode) === marginMode) return;
  const leverage = accountLeverage(source.account, source.form.side);
  if (leverage === null) return void tellError(source.panelId, "leverageUnknown");
  change(desk, { leverage, marginMode, preserve_leverage: true }, ({ reply }) => {
    const isCross = (marginModeOf(reply?.marginMode) ?? marginMode) === "crossed";
    return t("cryptoTrade.marginModeSet", { mode: t(`cryptoTrade.marginMode${isCross ? "Cross" : "Isolated"}`) });
  });
}

function change(desk: DeskNow, wanted: Change, done: (outcome: ExchangeOutcome) => string): void {
  const { source, gates } = desk();
  if (!source) return;
  const { panelId, exchange, pair: symbol } = source;
  const send = async (isWanted = false) => {
    const now = desk();
    const isStill = now.source?.exchange === exchange && now.source.pair === symbol;
    if (!isStill || !hasSameMarginMode(now.source?.account, source.account))
      return void tellFault(panelId, t("trade.ticketChanged"));
    const request = { symbol, exchange, ...wanted, ...now.gates.communityFlag() };
    const outcome = await pressExchangeCommand(
      { kind: "leverage", request },
      { panelId, isWanted, onWanted: () => void send(true), done },
    );
    // Reload the account after every outcome, because only the account shows the leverage that applies now.
    if (outcome) desk().reload();
  };
  gates.withCommunityAck(() => gates.withLeverageAck(() => void send()));
}
