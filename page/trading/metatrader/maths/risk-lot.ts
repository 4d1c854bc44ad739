import { floorToVolumeStep } from "../../../state/accounts/symbols/symbol-maths";
import { type SymbolTerms, toPriceStep } from "../../../state/accounts/symbols/symbol-records";
import { positiveOrNull } from "../../../state/numbers";
import type { OrderPrices } from "../ticket/order-prices";
import { numberIn, type TicketForm, type TradeDirection } from "../ticket/ticket-forms";
import { lotStep, typedLots } from "../ticket/typed-lots";
import { isReached } from "./sl-tp-maths";

/** What the order ticket shows now, and the symbol's trading rules. `sizeByRisk` calculates an order from them. */
export interface RiskTicket {
  form: TicketForm;
  prices: OrderPrices;
  terms: SymbolTerms;
}

/** Calculates an order whose lots are chosen so that the order loses the risked money at its stop-loss. */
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
  // If the account's volume step is unknown, first round the lots to the usual step for this market. If the lots are
  // smaller than this step, round them to hundredths instead, which the broker may accept or reject.
  const inSteps = computeRiskLot(direction, { ...inputs, vstep: terms.likelyStep || inputs.vstep });
  const result = inSteps.adjust === "none" || inSteps.adjust === "margin" ? inSteps : computeRiskLot(direction, inputs);
  const { slPrice } = result;
  // Block an order whose stop would be at or below 0. Such a stop can't be sent, so the order would lack the stop from
  // which its lots were calculated.
  if (slPrice !== null && slPrice <= 0) return unsendable(result, "slWrongSide");
  if (slPrice !== null && !result.blocked && quote && isReached(direction, slPrice, quote, terms))
    return unsendable(result, "slAtMarket");
  const tpPrice = positiveOrNull(levelOf(result.tpPrice));
  // For a sell order, the calculated target can be 0 or less, which the price can't reach. Then leave out the target
  // and the profit at the target.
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
  /** How much one lot loses when the price moves by 1.0. 0 while the value is being loaded, null if it is unknown. */
  perLot: number | null;
  /** The distance of the take-profit, in multiples of the stop's distance. Null if no positive number was typed. */
  rr: number | null;
  /** The amount of money that the user risks: what the order loses at its stop-loss. */
  riskAmount: number | null;
  /** The smallest lot size that the account allows. Smaller calculated lots are raised to it. 0 if it is unknown. */
  vmin: number;
  vstep: number;
  /** The largest lot size that the account allows. Larger calculated lots are reduced to it. 0 if it is unknown. */
  vmax: number;
  /** The margin for one lot, in the account's currency. Null if unknown. */
  marginPerLotLong: number | null;
  marginPerLotShort: number | null;
  freeMargin: number | null;
  /** The typed lots, rounded for the order. Used if there is no stop-loss, or if `perLot` is null. Null if invalid. */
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
  /** True if no order may be sent with this result. */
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

/**
 * Returns the number of lots with which the order loses `riskAmount` at its stop-loss. The broker's smallest and
 * largest lot and the free margin can change this number.
 */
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

/** Returns the typed lots, because lots can't be calculated without a stop or without the value of a price move. */
const withoutStop = ({ manualLot }: RiskLotInputs): RiskLotResult => ({
  ...NOTHING,
  hasSl: false,
  lot: manualLot,
  adjust: "noSl",
  blocked: manualLot === null,
});
