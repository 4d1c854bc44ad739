import { floorToVolumeStep } from "../../../state/accounts/symbols/symbol-maths";
import { type SymbolTerms, toPriceStep } from "../../../state/accounts/symbols/symbol-records";
import { positiveOrNull } from "../../../state/numbers";
import type { OrderPrices } from "../ticket/order-prices";
import { numberIn, type TicketForm, type TradeDirection } from "../ticket/ticket-forms";
import { lotStep, typedLots } from "../ticket/typed-lots";
import { isReached } from "./sl-tp-maths";

/** What a risk-sized order follows from, as it stands on the screen. */
export interface RiskTicket {
  form: TicketForm;
  prices: OrderPrices;
  terms: SymbolTerms;
}

/** The risk-sized order of one side, with the stop that sized it. */
export function sizeByRisk(direction: TradeDirection, { form, prices, terms }: RiskTicket): RiskLotResult {
  const { quote, marginLong, marginShort, freeMargin, balance, moveValue } = prices;
  const levelOf = (price: number | null) => (price === null ? null : toPriceStep(price, terms));
  const inputs: RiskLotInputs = {
    longSl: levelOf(form.longSl),
    shortSl: levelOf(form.shortSl),
    entryAsk: quote?.ask ?? Number.NaN,
    entryBid: quote?.bid ?? Number.NaN,
    perLot: moveValue ? moveValue.perLot : moveValue === null ? null : 0,
    rr: numberIn(form, "rr"),
    riskAmount: riskMoney(form, balance),
    vmin: terms.volumeMin,
    vstep: lotStep(terms),
    vmax: terms.volumeMax,
    marginPerLotLong: marginLong,
    marginPerLotShort: marginShort,
    freeMargin,
    manualLot: typedLots(form, terms),
  };
  // What is smaller than a likely step goes out in hundredths: the broker may take it, and says so if he doesn't.
  const inSteps = computeRiskLot(direction, { ...inputs, vstep: terms.likelyStep || inputs.vstep });
  const result = inSteps.adjust === "none" || inSteps.adjust === "margin" ? inSteps : computeRiskLot(direction, inputs);
  const { slPrice } = result;
  // No account takes a stop at or below 0: the order would go out without the stop that its lot was sized by.
  if (slPrice !== null && slPrice <= 0) return unsendable(result, "slWrongSide");
  if (slPrice !== null && !result.blocked && quote && isReached(direction, slPrice, quote, terms))
    return unsendable(result, "slAtMarket");
  const tpPrice = positiveOrNull(levelOf(result.tpPrice));
  // A sale can't win more than the whole price.
  return { ...result, tpPrice, reward: tpPrice === null ? null : result.reward };
}

const unsendable = (result: RiskLotResult, adjust: RiskLotResult["adjust"]): RiskLotResult => ({
  ...result,
  lot: null,
  actualRisk: null,
  reward: null,
  tpPrice: null,
  adjust,
  blocked: true,
});

function riskMoney(form: TicketForm, balance: number | null): number | null {
  if (form.riskUnit === "currency") return numberIn(form, "riskAmount");
  const percent = numberIn(form, "riskPercent");
  return percent === null || balance === null ? null : (balance * percent) / 100;
}

export interface RiskLotInputs {
  longSl: number | null;
  shortSl: number | null;
  entryAsk: number;
  entryBid: number;
  /** What one lot loses when the price moves by 1.0; 0 while that is being asked for, null when nobody can tell it. */
  perLot: number | null;
  /** The take-profit lies this many stop distances away; null for what is no number above 0. */
  rr: number | null;
  /** The money to lose at the stop-loss. */
  riskAmount: number | null;
  /** 0 while the account hasn't told it: no order is raised to a guess. */
  vmin: number;
  vstep: number;
  /** 0 for no limit. */
  vmax: number;
  /** Margin of one lot. */
  marginPerLotLong: number | null;
  marginPerLotShort: number | null;
  freeMargin: number | null;
  /** The typed lots as they are sent, for a side without a stop-loss. */
  manualLot: number | null;
}

export type RiskLotAdjust =
  | "noSl"
  | "slWrongSide"
  | "slAtMarket"
  | "noReward"
  | "noRisk"
  | "noMoveValue"
  | "tooSmall"
  | "none"
  | "minLot"
  | "maxLot"
  | "margin"
  | "marginInsufficient";

export interface RiskLotResult {
  hasSl: boolean;
  slPrice: number | null;
  desiredRisk: number | null;
  actualRisk: number | null;
  reward: number | null;
  tpPrice: number | null;
  lot: number | null;
  adjust: RiskLotAdjust;
  /** No order may be sent with this result. */
  blocked: boolean;
}

const NOTHING = {
  hasSl: true,
  slPrice: null,
  desiredRisk: null,
  actualRisk: null,
  reward: null,
  tpPrice: null,
  lot: null,
};

/** The lot with which a trade loses the wanted money at its stop-loss, within the broker's limits and the free margin. */
export function computeRiskLot(direction: TradeDirection, inputs: RiskLotInputs): RiskLotResult {
  const { perLot, rr, riskAmount, vmin, vstep, vmax, freeMargin } = inputs;
  const isLong = direction === "long";
  const slPrice = isLong ? inputs.longSl : inputs.shortSl;
  const entry = isLong ? inputs.entryAsk : inputs.entryBid;
  if (slPrice === null) return withoutStop(inputs);

  const stopped = (adjust: RiskLotAdjust, desiredRisk: number | null = null): RiskLotResult => ({
    ...NOTHING,
    slPrice,
    desiredRisk,
    adjust,
    blocked: true,
  });
  if (isLong ? slPrice >= entry : slPrice <= entry) return stopped("slWrongSide", riskAmount);
  const distance = Math.abs(entry - slPrice);
  if (!(distance > 0)) return stopped("slAtMarket", riskAmount);
  if (rr === null) return stopped("noReward", riskAmount);
  const tpPrice = isLong ? entry + distance * rr : entry - distance * rr;
  if (perLot === null) return { ...withoutStop(inputs), hasSl: true, slPrice, tpPrice, adjust: "noMoveValue" };
  if (riskAmount === null || !(riskAmount > 0) || !(perLot > 0)) return stopped("noRisk");

  const lossPerLot = distance * perLot;
  let adjust: RiskLotAdjust = "none";
  let lot = floorToVolumeStep(riskAmount / lossPerLot, vstep);
  if (lot < vmin) [lot, adjust] = [vmin, "minLot"];
  if (!(lot > 0)) return stopped("tooSmall", riskAmount);
  if (vmax > 0 && lot > vmax) [lot, adjust] = [vmax, "maxLot"];

  const marginPerLot = isLong ? inputs.marginPerLotLong : inputs.marginPerLotShort;
  if (marginPerLot !== null && marginPerLot > 0 && freeMargin !== null && lot * marginPerLot > freeMargin) {
    const carried = floorToVolumeStep(freeMargin / marginPerLot, vstep);
    if (carried < (vmin || vstep)) return stopped("marginInsufficient", riskAmount);
    [lot, adjust] = [carried, "margin"];
  }
  const actualRisk = lot * lossPerLot;
  return {
    hasSl: true,
    slPrice,
    desiredRisk: riskAmount,
    actualRisk,
    reward: actualRisk * rr,
    tpPrice,
    lot,
    adjust,
    blocked: false,
  };
}

/** Takes the typed lots, because the risk of an order without a stop-loss is unknown. */
const withoutStop = ({ manualLot }: RiskLotInputs): RiskLotResult => ({
  ...NOTHING,
  hasSl: false,
  lot: manualLot,
  adjust: "noSl",
  blocked: manualLot === null,
});
