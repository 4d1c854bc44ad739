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

/**
 * Subscribes to the stops and targets that the exchange stores for positions. `listener` gets null if the exchange
 * isn't connected or doesn't offer them. After any other failure, `listener` isn't called.
 */
export const subscribePositionTpsl = (
  listener: (plans: readonly PositionTpslPlan[] | null) => void,
  exchange: Exchange,
): (() => void) => feeds.subscribe(exchange, listener);

/** Requests the stops and targets once, without a subscription. */
export const readPositionPlans = (exchange: Exchange): Promise<PositionTpslPlan[]> =>
  soonOrFailed(unlessRefused(positionTpslApi.list(undefined, exchange?.trim()))).then(readable);

/**
 * Requests the stops and targets again. Resolves to false if the subscribers got no new data, so that the caller can
 * try again. Without `exchange`, asks the server's default exchange if it is subscribed, otherwise the only subscribed
 * exchange. If there are several, requests nothing.
 */
export async function refreshPositionTpsl(exchange?: Exchange): Promise<boolean> {
  const [only, second] = feeds.sources();
  const source = exchange ? feeds.sourceOf(exchange) : (feeds.sourceOf("") ?? (second ? undefined : only));
  return (await source?.refresh()) ?? false;
}

/**
 * Returns the position that a stop or target belongs to, or null if that isn't certain. `positions` must contain only
 * positions of the same pair.
 */
export function matchPositionForPlan<P extends Pick<CryptoPosition, "holdSide">>(
  plan: Pick<PositionTpslPlan, "holdSide" | "holdSideConfirmed">,
  positions: readonly P[],
): P | null {
  if (plan.holdSideConfirmed === true) return positions.find(({ holdSide }) => holdSide === plan.holdSide) ?? null;
  const [only, second] = positions;
  return only && !second ? only : null;
}

/** Returns the stops and targets of the position on this side. `positions` must contain only positions of their pair. */
export const plansOfSide = (
  plans: readonly PositionTpslPlan[] | null | undefined,
  positions: readonly CryptoPosition[],
  holdSide: CryptoPosition["holdSide"],
): PositionTpslPlan[] => plans?.filter((plan) => matchPositionForPlan(plan, positions)?.holdSide === holdSide) ?? [];

export const kindOfPlan = ({ planType }: Pick<PositionTpslPlan, "planType">): "tp" | "sl" =>
  planType === "profit_plan" || planType === "pos_profit" ? "tp" : "sl";

/** Returns true for the target of a long position and the stop of a short one, whose triggers are above the price. */
export const liesAbove = (kind: "tp" | "sl", holdSide: CryptoPosition["holdSide"]): boolean =>
  (kind === "tp") === (holdSide === "long");

function openFeed(exchange: Exchange, tell: (plans: readonly PositionTpslPlan[] | null) => void) {
  /** The `refresh` calls that wait for the next request. `asked` contains those that wait for the running request. */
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

/** Returns the valid stops and targets in the answer, so that they can be used even if another entry is invalid. */
function readable(answer: { plans?: PositionTpslPlan[] }): PositionTpslPlan[] {
  const plans = isRecord(answer) ? (answer.plans ?? []) : null;
  if (!Array.isArray(plans)) throw new Error("the plans can't be read");
  return (plans as PositionTpslPlan[])
    .filter((plan) => isRecord(plan) && typeof plan.orderId === "string")
    .map((plan) => withNumbers(plan, ["triggerPrice", "size"]))
    .filter(({ triggerPrice }) => Number.isFinite(triggerPrice));
}
