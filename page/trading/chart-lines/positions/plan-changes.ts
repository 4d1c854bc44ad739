import { isRecord } from "../../../../src/page-api/is-record";
import { logProtokoll } from "../../../positions/protocol/protocol-store";
import { soonOrFailed } from "../../../state/server/api-client";
import type { CryptoSymbolRule, PositionTpslPlan } from "../../../state/server/crypto-types";
import { positionTpslApi } from "../../../state/server/tpsl-routes";
import { currentSession } from "../../../state/server/user-session";
import { t } from "../../../texts";
import { plainNumber, toast } from "../../../ui";
import type { CommandOutcome, CommandResult } from "../../commands/outcome";
import { type CommandPlace, whileFree } from "../../commands/running-commands";
import { tellFault, tellOutcome } from "../../commands/tell-outcome";
import { formatDecimal } from "../../crypto/decimal-text";
import { accountOf, resultOf } from "../../crypto/sending/exchange-commands";
import { kindOfPlan, refreshPositionTpsl, subscribePositionTpsl } from "../../crypto/stops/tpsl-plans";
import { makerRunKey, protocolPlaceOf } from "../../maker/maker-runs";

export interface PlanPlace {
  panelId: string;
  exchange: string;
}

/** Where a change of a plan is on its way, from whatever chart: until the exchange has told its plans anew. */
export const placeOfPlan = (exchange: string, orderId: string): CommandPlace => ({
  account: accountOf(exchange),
  ticket: orderId,
});

/** A pill that jumped back must be seen before it can be dragged again. */
const LOCKED_MS = 350;

/** The trigger is cut to the exchange's decimals. */
export async function movePlan(
  plan: PositionTpslPlan,
  price: number,
  rule: Pick<CryptoSymbolRule, "pricePrecision" | "quantityPrecision"> | null,
  place: PlanPlace,
): Promise<void> {
  const triggerPrice = rule && formatDecimal(price, rule.pricePrecision);
  if (!triggerPrice) return tellFault(place.panelId, t("chart.tpsl.errMeta"));
  const { orderId, symbol, planType, size = 0 } = plan;
  const sizeText = formatDecimal(size, rule.quantityPrecision) ?? plainNumber(size);
  const request = { orderId, symbol, triggerPrice, planType, ...(size > 0 && { size: sizeText }) };
  await change(plan, place, {
    send: () => positionTpslApi.modify({ ...request, exchange: place.exchange }),
    done: t(kindOfPlan(plan) === "tp" ? "chart.posModTpOk" : "chart.posModSlOk", { price: triggerPrice }),
    refused: () => t("chart.tpsl.errMove"),
    isDone: (plans) => plans.some((each) => each.orderId === orderId && each.triggerPrice === Number(triggerPrice)),
  });
}

export const deletePlan = (plan: PositionTpslPlan, place: PlanPlace): Promise<void> =>
  change(plan, place, {
    send: () => positionTpslApi.cancel({ ...plan, exchange: place.exchange }),
    refused: (code) => t(`chart.tpsl.${DELETE_FAULTS[code] ?? "errDelete"}`),
    gone: t("trade.orderGone", { command: `${kindOfPlan(plan).toUpperCase()} ${plan.symbol}` }),
    isDone: (plans) => plans.every(({ orderId }) => orderId !== plan.orderId),
  });

const DELETE_FAULTS: Readonly<Record<string, string>> = {
  plan_executed: "errExecuted",
  plan_execute_failed: "errExecuteFailed",
};

interface PlanChange {
  send(): Promise<unknown>;
  /** Without it the vanished line says enough. */
  done?: string;
  refused(code: string): string;
  /** For a plan that isn't there any more, though nobody said that it was this which ended it. */
  gone?: string;
  /** Whether the exchange's plans are as they were wanted. */
  isDone(plans: readonly PositionTpslPlan[]): boolean;
}

async function change(plan: PositionTpslPlan, { panelId, exchange }: PlanPlace, wanted: PlanChange): Promise<void> {
  const { orderId: ticket, symbol } = plan;
  const id = `plan:${exchange}:${ticket}`;
  const told = { id, name: `${kindOfPlan(plan).toUpperCase()} ${symbol}`, panelId, ticket, isVital: true };
  const session = currentSession();
  const tellUnclear = () => tellOutcome(told, { result: "unclear", message: t("chart.tpsl.errUnclear") }, { text: "" });
  const tell = (outcome: CommandOutcome) => {
    const text = outcome.message || wanted.done;
    logChange(plan, exchange, outcome.result === "done" ? text : `${told.name}: ${text}`, outcome.result);
    if (currentSession() === session && text) tellOutcome(told, outcome, { text });
  };

  const isFree = await whileFree(placeOfPlan(exchange, ticket), { action: "modify" }, async () => {
    const unlocked = pause(LOCKED_MS);
    const { isKnown, ...outcome } = await outcomeOf(wanted);
    if (isKnown) tell(outcome);
    if (currentSession() !== session) return;
    if (outcome.result === "unclear") tellUnclear();

    const plans = await plansAfter(exchange, isKnown ? PATIENCE : 1, tellUnclear);
    await unlocked;
    if (!plans || currentSession() !== session) return;
    toast.dismiss(id);
    if (isKnown) return;
    if (!wanted.isDone(plans)) tell({ result: "refused", message: wanted.refused("") });
    else tell({ result: "done", message: outcome.result === "refused" ? (wanted.gone ?? "") : "" });
  });
  if (isFree) return;
  tellFault(panelId, t("chart.tpsl.errBusy"));
  void refreshPositionTpsl(exchange);
}

/** Without a text the plan was deleted. */
function logChange(plan: PositionTpslPlan, exchange: string, text: string | undefined, result: CommandResult): void {
  const { symbol, holdSide, triggerPrice } = plan;
  const art = result !== "done" ? "fehler" : text ? "order" : "storno";
  const name = `${kindOfPlan(plan).toUpperCase()} ${triggerPrice}`;
  logProtokoll(art, protocolPlaceOf(makerRunKey(exchange, symbol, holdSide)), text ?? name);
}

/**
 * `isKnown`: nothing more needs to be asked. The network may send a change twice when the first answer got lost, and the
 * second one is refused: without a reason, only the plans tell whether anything was done.
 */
async function outcomeOf({ send, refused }: PlanChange): Promise<CommandOutcome & { isKnown: boolean }> {
  try {
    await soonOrFailed(send());
    return { result: "done", message: "", isKnown: true };
  } catch (error) {
    const data = isRecord(error) && isRecord(error.data) ? error.data : {};
    const code = String(data.error ?? "");
    const result = resultOf(error);
    return { result, message: refused(code), isKnown: result === "unsent" || code in DELETE_FAULTS };
  }
}

const ASK_AGAIN_MS = 5000;
/** So often a known change is looked for, before it is said that nobody knows what is there. */
const PATIENCE = 13;

/** The exchange's plans as they are now, however long that takes; null when it offers none any more. */
async function plansAfter(
  exchange: string,
  patience: number,
  tellUnclear: () => void,
): Promise<readonly PositionTpslPlan[] | null> {
  const session = currentSession();
  let plans: readonly PositionTpslPlan[] | null = null;
  // Goes on with the chart closed: another one must not change a plan of which nobody knows.
  const end = subscribePositionTpsl((told) => {
    plans = told;
  }, exchange);
  try {
    for (let asked = 1; !(await refreshPositionTpsl(exchange)); asked++) {
      if (currentSession() !== session) return null;
      if (asked === patience) tellUnclear();
      await pause(ASK_AGAIN_MS);
    }
    return plans;
  } finally {
    end();
  }
}

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
