import type { CryptoSymbolRule } from "../../state/server/crypto-types";
import { plainNumber } from "../../ui";
import { floorToPrecisionAndStep } from "../crypto/decimal-text";

/** What the exchange would take of a size, so that nothing else is shown before. One that comes to nothing stays as it is. */
export function tradableSize(size: string | number, rule: CryptoSymbolRule | null): string {
  const cut = rule && floorToPrecisionAndStep(size, rule.quantityPrecision, rule.sizeStep);
  return plainNumber(cut ?? Number(size));
}
