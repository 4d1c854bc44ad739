import type { CryptoSymbolRule, PositionTpslPlan } from "../../../state/server/crypto-types";
import { wait } from "../../../state/wait";
import { steadyNow } from "../../../state/when";
import { t } from "../../../texts";
import { plainNumber, toast } from "../../../ui";
import { type CommandPlace, whileFree } from "../../commands/running-commands";
import { tellFault } from "../../commands/tell-outcome";
import { formatDecimal } from "../decimal-text";
import { accountOf, type PositionPlanCommand } from "../sending/exchange-commands";
import { sendExchangeCommand } from "../sending/send-exchange-command";
import { readPositionPlans, refreshPositionTpsl } from "../stops/tpsl-plans";

export interface PlanPlace {
  panelId: string;
  exchange: string;
}

/** Identifies a stop or target for `whileFree`, so that two charts can't change it at the same time. */
export const placeOfPlan = (exchange: string, orderId: string): CommandPlace => ({
  account: accountOf(exchange),
  ticket: orderId,
});

/** Moves a stop or target. Its new price is cut to the exchange's decimals. */
export async function movePlan(
  plan: PositionTpslPlan,
  price: number,
  rule: Pick<CryptoSymbolRule, "pricePrecision" | "quantityPrecision"> | null,
  place: PlanPlace,
): Promise<void> {
  const triggerPrice = rule && formatDecimal(price, rule.pricePrecision);
  if (!triggerPrice) return tellFault(place.panelId, t("chart.tpsl.errMeta"));
  const { orderId, symbol, planType, holdSide, size = 0 } = plan;
  const sizeText = formatDecimal(size, rule.quantityPrecision) ?? plainNumber(size);
  const request = { orderId, symbol, triggerPrice, planType, ...(size > 0 && { size: sizeText }) };
  await change({ kind: "movePlan", holdSide, request: { ...request, exchange: place.exchange } }, place.panelId);
}

export const deletePlan = (
  { orderId, symbol, planType, holdSide }: PositionTpslPlan,
  place: PlanPlace,
): Promise<void> =>
  change(
    { kind: "deletePlan", holdSide, request: { orderId, symbol, planType, exchange: place.exchange } },
    place.panelId,
  );

/** A changed line stays locked at least this long, so that the user sees where it is before dragging it again. */
const LOCKED_MS = 350;
const ASK_AGAIN_MS = 5000;
const LOOKS = 12;

async function change(command: PositionPlanCommand, panelId: string): Promise<void> {
  const { exchange, orderId } = command.request;
  const pressedAt = steadyNow();
  const isFree = await whileFree(placeOfPlan(exchange, orderId), { action: "modify" }, async () => {
    await Promise.all([sendExchangeCommand(command, { panelId, pressedAt, done: () => "" }), wait(LOCKED_MS)]);
    const unread = `plans-unread:${panelId}`;
    // Keep the line locked until the stops and targets were loaded again. Until then, the line shows the old price.
    for (let look = 1; look <= LOOKS; look++) {
      if (await refreshPositionTpsl(exchange)) return toast.dismiss(unread);
      await wait(ASK_AGAIN_MS);
    }
    // The line is unlocked now, but may show the old price. Check with a separate request whether the list can't be read,
    // because `refreshPositionTpsl` also returns false if no chart is open. Don't use `tellFault`, because it would remove
    // a newer message that the user may not have read yet.
    const text = t("chartOrder.bestandFehler");
    void readPositionPlans(exchange).catch(() =>
      toast.show({ id: unread, text, place: panelId, tone: "warning", duration: 12_000 }),
    );
  });
  if (isFree) return;
  tellFault(panelId, t("chart.tpsl.errBusy"));
  void refreshPositionTpsl(exchange);
}
