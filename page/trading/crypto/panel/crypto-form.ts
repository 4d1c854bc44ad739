import { useState } from "react";
import type { CryptoMarket } from "../../../state/accounts/symbols/crypto-catalogue";
import { readText, writeText } from "../../../state/storage/local-storage";
import { createPanelForms } from "../../panel-forms";

/**
 * The order form as the panel shows it for the current pair and unit (USD or coins). `amount` and `limitPrice` contain
 * the text that the user has typed.
 */
export interface CryptoForm {
  orderType: "market" | "limit";
  spotSide: "buy" | "sell";
  /** The side of the futures position. */
  side: "long" | "short";
  action: "open" | "close";
  amount: string;
  limitPrice: string;
  /** The leverage that the user has chosen. The account may still have another one. */
  leverage: number;
  /** The amounts that the user has typed to close a part of a position, by position key. */
  closeAmounts: Readonly<Record<string, string>>;
  closeUnits: Readonly<Record<string, "coin" | "usd">>;
}

/** The form as it is stored for a panel. */
interface KeptForm extends Omit<CryptoForm, "amount"> {
  /**
   * The typed amount for each unit. All panels of an account share the choice of the unit. If another panel changes the
   * unit, 100 USD must not become 100 coins.
   */
  amounts: Readonly<Record<"usd" | "coin", string>>;
  /** The pair that the limit price and the amount of coins were typed for. */
  typedFor: string | null;
}

const START: KeptForm = {
  orderType: "market",
  spotSide: "buy",
  side: "long",
  action: "open",
  limitPrice: "",
  leverage: 5,
  closeAmounts: {},
  closeUnits: {},
  amounts: { usd: "", coin: "" },
  typedFor: null,
};

export const {
  store: CryptoFormsStore,
  useForm: useCryptoForm,
  formOf: cryptoFormOf,
  change: changeCryptoForm,
} = createPanelForms<KeptForm>(START, () => START);

/**
 * Returns the form without its limit price and its amount of coins if they were typed for another pair. A hundred coins
 * of a cheap pair cost little, and a hundred coins of an expensive pair cost a lot.
 */
const keptFor = (pair: string | null, form: KeptForm): KeptForm =>
  form.typedFor === null || form.typedFor === pair
    ? form
    : { ...form, limitPrice: "", amounts: { ...form.amounts, coin: "" } };

export function formOfPair(form: KeptForm, pair: string | null, unit: "usd" | "coin"): CryptoForm {
  const { amounts, typedFor: _, ...shown } = keptFor(pair, form);
  return { ...shown, amount: amounts[unit] };
}

/**
 * Stores a change of the form. `pair` and `unit` must be those that the panel showed when the user made the change,
 * because a typed amount or price is valid only for them.
 */
export function changeFormOfPair(
  panelId: string,
  { pair, unit }: { pair: string | null; unit: "usd" | "coin" },
  { amount, ...patch }: Partial<CryptoForm>,
): void {
  const kept = keptFor(pair, cryptoFormOf(panelId));
  const amounts = amount === undefined ? kept.amounts : { ...kept.amounts, [unit]: amount };
  changeCryptoForm(panelId, { ...kept, ...patch, amounts, typedFor: pair });
}

/** Returns the market (spot or futures) that the user chose last in the panel, and a function that changes it. */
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
