import { isRecord } from "../../../../src/page-api/is-record";
import { withNumbers } from "../../../feeds/numbers";
import { soonOrFailed } from "../../../state/server/api-client";
import { unlessRefused } from "../../../state/server/crypto-routes";
import type { CryptoPosition, PositionTpslPlan } from "../../../state/server/crypto-types";
import { positionTpslApi } from "../../../state/server/tpsl-routes";
import { SharedSources } from "../../../state/shared-sources";
import { type Exchange, exchangeKey } from "../pair/account-news";
import { pollAccount } from "../pair/poll-account";
import { isNotOffered } from "../positions/positions-feed";
import { settleUnclear } from "./tpsl-unclear";

const feeds = new SharedSources(exchangeKey, openFeed);

/** The take-profits and stop-losses that the exchange holds; null when it offers none. A failure says nothing. */
export const subscribePositionTpsl = (
  listener: (plans: readonly PositionTpslPlan[] | null) => void,
  exchange: Exchange,
): (() => void) => feeds.subscribe(exchange, listener);

/** Asks once, for whoever doesn't follow them. */
export const readPositionPlans = (exchange: Exchange): Promise<PositionTpslPlan[]> =>
  soonOrFailed(unlessRefused(positionTpslApi.list(undefined, exchange?.trim()))).then(readable);

/**
 * Asks anew, and answers whether the exchange has told the plans since: only then a line that was moved may show what is
 * there. Without an exchange it is the only one that is followed.
 */
export async function refreshPositionTpsl(exchange?: Exchange): Promise<boolean> {
  const [only, second] = feeds.sources();
  const source = exchange ? feeds.sourceOf(exchange) : (feeds.sourceOf("") ?? (second ? undefined : only));
  return (await source?.refresh()) ?? false;
}

/** Plans come without their position; null where that can't be told. `positions`: those of the plan's pair. */
export function matchPositionForPlan<P extends Pick<CryptoPosition, "holdSide">>(
  plan: Pick<PositionTpslPlan, "holdSide" | "holdSideConfirmed">,
  positions: readonly P[],
): P | null {
  if (plan.holdSideConfirmed === true) return positions.find(({ holdSide }) => holdSide === plan.holdSide) ?? null;
  const [only, second] = positions;
  return only && !second ? only : null;
}

export const kindOfPlan = ({ planType }: Pick<PositionTpslPlan, "planType">): "tp" | "sl" =>
  planType === "profit_plan" || planType === "pos_profit" ? "tp" : "sl";

/** Of the price, as a target of a long position does and a stop of a short one. */
export const liesAbove = (kind: "tp" | "sl", holdSide: CryptoPosition["holdSide"]): boolean =>
  (kind === "tp") === (holdSide === "long");

function openFeed(exchange: Exchange, tell: (plans: readonly PositionTpslPlan[] | null) => void) {
  /** Who waits for an answer that was asked for after their call. */
  let waiting: ((isTold: boolean) => void)[] = [];
  let asked: typeof waiting = [];
  const settle = (isTold: boolean) => {
    for (const answer of asked) answer(isTold);
    asked = [];
  };
  const poll = pollAccount(exchange, ["orders", "positions"], {
    ask: () => {
      asked = [...asked, ...waiting];
      waiting = [];
      return readPositionPlans(exchange);
    },
    take: (plans) => {
      for (const plan of plans) settleUnclear(plan, kindOfPlan(plan), exchange);
      tell(plans);
      settle(true);
    },
    failed: (error) => {
      const isTold = isNotOffered(error);
      if (isTold) tell(null);
      settle(isTold);
    },
  });
  return {
    refresh: () =>
      new Promise<boolean>((resolve) => {
        waiting.push(resolve);
        poll.askNow();
      }),
    end: () => {
      poll.end();
      for (const answer of [...asked, ...waiting]) answer(false);
    },
  };
}

/** One odd entry must not cost the view of all the others. */
function readable(answer: { plans?: PositionTpslPlan[] }): PositionTpslPlan[] {
  const plans = isRecord(answer) ? (answer.plans ?? []) : null;
  if (!Array.isArray(plans)) throw new Error("the plans can't be read");
  return (plans as PositionTpslPlan[])
    .filter((plan) => isRecord(plan) && typeof plan.orderId === "string")
    .map((plan) => withNumbers(plan, ["triggerPrice", "size"]))
    .filter(({ triggerPrice }) => Number.isFinite(triggerPrice));
}
