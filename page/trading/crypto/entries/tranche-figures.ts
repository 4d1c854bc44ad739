import { profitLoss } from "../order-rules";

/** The result of one entry of a position if the entry were closed now, in USDT. */
export interface TrancheResult {
  brutto: number;
  gebuehrEin: number;
  /** True if the exchange gave no fee for the entry, so that the fee is an estimate. */
  gebuehrEinGeschaetzt: boolean;
  gebuehrAus: number;
  netto: number;
}

export interface TrancheInput {
  seite: "long" | "short";
  /** The current price. */
  kurs: number;
  /** The price of the entry. */
  preis: number;
  menge: number;
  gebuehrEin?: number | null | undefined;
  /** The fee rate. 0.0006 means 0.06 %. */
  satz: number | null | undefined;
}

/** The highest plausible fee rate. A higher one was probably given in percent by mistake, so it isn't used. */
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
