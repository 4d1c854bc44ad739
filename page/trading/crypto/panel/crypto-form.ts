import { useState } from "react";
import type { CryptoMarket } from "../../../state/accounts/symbols/crypto-catalogue";
import { readText, writeText } from "../../../state/storage/local-storage";
import { createPanelForms } from "../../panel-forms";

/** What the user set and typed, as texts. */
export interface CryptoForm {
  orderType: "market" | "limit";
  spotSide: "buy" | "sell";
  /** Of a futures position. */
  side: "long" | "short";
  action: "open" | "close";
  amount: string;
  limitPrice: string;
  /** What is chosen, not yet what the account has. */
  leverage: number;
  /** How much of a position to close, by position key. */
  closeAmounts: Readonly<Record<string, string>>;
  closeUnits: Readonly<Record<string, "coin" | "usd">>;
  /** The pair that price and amount were typed for. */
  typedFor: string | null;
  typedIn: "usd" | "coin";
}

export const CRYPTO_FORM_START: CryptoForm = {
  orderType: "market",
  spotSide: "buy",
  side: "long",
  action: "open",
  amount: "",
  limitPrice: "",
  leverage: 5,
  closeAmounts: {},
  closeUnits: {},
  typedFor: null,
  typedIn: "usd",
};

export const {
  store: CryptoFormsStore,
  useForm: useCryptoForm,
  formOf: cryptoFormOf,
  change: changeCryptoForm,
} = createPanelForms<CryptoForm>(CRYPTO_FORM_START, () => CRYPTO_FORM_START);

/**
 * Without what means another order now: at the price of a cheap coin, a hundred dollars buy many dear ones. The unit may
 * also have been changed elsewhere, since all views of an account share it.
 */
export function formOfPair(form: CryptoForm, pair: string | null, unit: "usd" | "coin"): CryptoForm {
  if (form.typedFor === null) return form;
  const isOtherPair = form.typedFor !== pair;
  const isOtherAmount = form.typedIn !== unit || (isOtherPair && unit === "coin");
  if (!isOtherPair && !isOtherAmount) return form;
  return { ...form, ...(isOtherPair && { limitPrice: "" }), ...(isOtherAmount && { amount: "" }) };
}

/** The market that the panel traded last; without a storage it holds as long as the panel. */
export function useMarket(panelId: string): [CryptoMarket, (market: CryptoMarket) => void] {
  const key = `cryptoTrade.markt:${panelId}` as const;
  const [market, setMarket] = useState<CryptoMarket>(() => (readText(key) === "futures" ? "futures" : "spot"));
  return [
    market,
    (next) => {
      writeText(key, next);
      setMarket(next);
    },
  ];
}
