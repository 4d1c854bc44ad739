import { profitLoss } from "../../trading/crypto/order-rules";
import { digitsOfPrice, formatPrice, formatProfit } from "../../ui/format";
import type { KiPosition } from "./ki-types";

/** At the current price, a stop or a target. Null while a part of it is unknown. */
export function kiUnrealizedPnl(
  { entryPreis, menge, richtung }: Pick<KiPosition, "entryPreis" | "menge" | "richtung">,
  price: number | null | undefined,
): number | null {
  return profitLoss(price ?? 0, entryPreis ?? 0, menge ?? 0, richtung);
}

export const formatSignedUsd = (value: number | null | undefined): string =>
  value == null ? "—" : `${formatProfit(value)} USD`;

export function formatAiPrice(value: number | null | undefined): string {
  return formatPrice(value, digitsOfPrice(value ?? 0, (value ?? 0) < 20 ? 4 : 2));
}

const BROKER_SUFFIX = /\.(P|PRO|FS|M|I|R|C|CASH)$/;

/** Of a name in capitals. */
export const withoutBrokerSuffix = (name: string): string => name.replace(BROKER_SUFFIX, "");

/** Whether the second name is the first as some broker writes it. */
export function symbolsMatch(symbol: string, brokerSymbol: string): boolean {
  const name = symbol.toUpperCase();
  const brokerName = brokerSymbol.toUpperCase();
  return name === brokerName || name === withoutBrokerSuffix(brokerName);
}
