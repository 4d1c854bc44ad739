import { profitLoss } from "../order-rules";

/** What one entry of a position would bring if it were closed now, in USDT. */
export interface TrancheResult {
  brutto: number;
  gebuehrEin: number;
  /** The exchange named no fee for the entry. */
  gebuehrEinGeschaetzt: boolean;
  gebuehrAus: number;
  netto: number;
}

export interface TrancheInput {
  seite: "long" | "short";
  /** The price now. */
  kurs: number;
  /** The entry's price. */
  preis: number;
  menge: number;
  gebuehrEin?: number | null | undefined;
  /** 0.0006 stands for 0.06 %. */
  satz: number | null | undefined;
}

/** No exchange asks more: such a rate was meant as a percentage, or is none. */
const HIGHEST_RATE = 0.01;

export function tranchePnl({ seite, kurs, preis, menge, gebuehrEin, satz }: TrancheInput): TrancheResult | null {
  const brutto = profitLoss(kurs, preis, menge, seite);
  if (brutto === null || typeof satz !== "number" || !(satz >= 0 && satz <= HIGHEST_RATE)) return null;
  const isEstimated = !Number.isFinite(gebuehrEin ?? Number.NaN);
  const entryFee = isEstimated ? preis * menge * satz : Math.abs(gebuehrEin as number);
  const exitFee = kurs * menge * satz;
  return {
    brutto,
    gebuehrEin: entryFee,
    gebuehrEinGeschaetzt: isEstimated,
    gebuehrAus: exitFee,
    netto: brutto - entryFee - exitFee,
  };
}
