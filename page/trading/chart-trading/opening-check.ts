import { t } from "../../texts";
import { accountLeverage } from "../crypto/panel/crypto-ticket";
import type { OpeningAction } from "./actions";
import { formatUsdRounded } from "./amount";
import { checkMarginUse, isFreshAccount } from "./margin";
import type { ChartMarket } from "./market-reads";

/** Says whether an order may open or increase a position now. With "nachfragen", the user must be asked first. */
export type OpeningCheck = { art: "ja" | "nachfragen" } | { art: "nein"; grund: string };

/**
 * Returns whether the order may be sent. Call before the user is asked to confirm the order, and again just before the
 * order is sent. `now` is a `steadyNow` time.
 */
export function checkOpening(action: OpeningAction, market: ChartMarket, price: number, now: number): OpeningCheck {
  const { account, accountAt } = market;
  const no = (key: string, values = {}) => ({ art: "nein", grund: t(key, values) }) as const;
  if (!isFreshAccount(accountAt, now))
    return no(accountAt === null ? "chartHandel.kontoUnbekannt" : "chartHandel.kontoVeraltet");
  const at = priceOf(action, price);
  if (!(at > 0)) return no("trade.priceWaiting");
  const verfuegbarUsd = account?.verfuegbarUsd ?? null;
  const margin = checkMarginUse({
    positionUsd: Number(action.menge) * at,
    hebel: accountLeverage(account, action.seite),
    verfuegbarUsd,
    equityUsd: account?.equityUsd ?? null,
  });
  if (margin.art !== "blockieren") return { art: margin.art === "ok" ? "ja" : "nachfragen" };
  if (margin.grund === "unbekannt") return no("chartHandel.kontoUnbekannt");
  const values = { einsatz: formatUsdRounded(margin.einsatzUsd), verfuegbar: formatUsdRounded(verfuegbarUsd) };
  return no("chartHandel.zuGross", values);
}

function priceOf(action: OpeningAction, price: number): number {
  if (action.art === "handeln") return price;
  return action.art === "setzen" ? action.preis : action.trigger;
}
