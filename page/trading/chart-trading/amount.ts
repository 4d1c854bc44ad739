import { t } from "../../texts";
import { formatMoney, plainNumber, readTyped } from "../../ui";
import type { HoldSide } from "../crypto/orders/order-lines";
import { accountLeverage } from "../crypto/panel/crypto-ticket";
import { convertOrderSize } from "../crypto/size-conversion";
import { amountRules } from "../crypto/typed-amount";
import type { ChartTradeAccount } from "./margin";

/** "usd" means the margin in USD. The value of the position is the margin times the account's leverage. */
export type AmountUnit = "usd" | "coin";

export type ChartAmount = { ok: true; menge: string; hinweis: string } | { ok: false; grund: string };

export interface AmountTerms {
  unit: AmountUnit;
  account: ChartTradeAccount | null;
  /** The number of decimals of a size in coins. Undefined while the pair's rules are unknown. */
  quantityPrecision: number | undefined;
}

/** Returns the typed amount in coins, or the reason why the amount can't be used. */
export function parseChartAmount(text: string, seite: HoldSide, price: number, terms: AmountTerms): ChartAmount {
  const { unit, account, quantityPrecision: precision = 8 } = terms;
  const read = readTyped(text, amountRules(unit));
  const refused = (key: string) => ({ ok: false, grund: t(key) }) as const;
  if (read.is === "fault") return { ok: false, grund: t(`typed.${read.why.art}`, { ...read.why }) };
  const typed = read.is === "number" ? read.value : 0;
  if (typed <= 0) return refused("chartOrder.mengeUngueltig");
  if (unit === "coin") return { ok: true, menge: plainNumber(typed), hinweis: "" };
  const hebel = accountLeverage(account, seite);
  if (hebel === null) return refused("chartOrder.hebelUnbekannt");
  if (!(price > 0)) return refused("trade.priceWaiting");
  const coins = convertOrderSize(typed * hebel, "usd", "coin", { price, precision });
  if (!coins.ok) return refused(coins.belowMin ? "cryptoTrade.err.tooSmall" : "chartOrder.mengeUngueltig");
  const menge = plainNumber(coins.native);
  const values = { einsatz: plainNumber(typed), hebel, position: formatMoney(typed * hebel), menge };
  return { ok: true, menge, hinweis: t("chartOrder.einsatzHinweis", values) };
}

/** Returns a text with the value and the margin of this many coins. Returns an empty string without a price. */
export function positionHint(menge: number, price: number, hebel: number | null): string {
  const position = menge * price;
  if (!(position > 0)) return "";
  const einsatz = formatUsdRounded(hebel === null ? null : position / hebel);
  return t("chartHandel.hinweis2", { position: formatUsdRounded(position), einsatz });
}

export const formatUsdRounded = (value: number | null): string =>
  value !== null && Number.isFinite(value) ? `${formatMoney(value, 0)} USD` : "?";

export const chartOrderAmountKey = (exchange: string | null, symbol: string, unit: AmountUnit) =>
  `brantel.chartorder.menge.${exchange || "x"}.${symbol}.${unit}` as const;
