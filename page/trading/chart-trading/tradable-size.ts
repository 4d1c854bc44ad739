import type { CryptoSymbolRule } from "../../state/server/crypto-types";
import { plainNumber } from "../../ui";
import { floorToPrecisionAndStep } from "../crypto/decimal-text";

/**
 * Rounds a size down to the exchange's steps, so that the shown size is the one that is sent. Returns the size
 * unchanged if the steps are unknown, or if nothing would be left.
 */
export function tradableSize(size: string | number, rule: CryptoSymbolRule | null): string {
  const cut = rule && floorToPrecisionAndStep(size, rule.quantityPrecision, rule.sizeStep);
  return plainNumber(cut ?? Number(size));
}
