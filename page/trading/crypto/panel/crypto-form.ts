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
};

export const {
  store: CryptoFormsStore,
  useForm: useCryptoForm,
  formOf: cryptoFormOf,
  change: changeCryptoForm,
} = createPanelForms<CryptoForm>(CRYPTO_FORM_START);

/** Without what means another order on this pair: at the price of a cheap coin, a hundred dollars buy many dear ones. */
export function formOfPair(form: CryptoForm, pair: string | null, unit: "usd" | "coin"): CryptoForm {
  if (form.typedFor === null || form.typedFor === pair) return form;
  return { ...form, limitPrice: "", ...(unit === "coin" && { amount: "" }) };
}

const marketKey = (panelId: string) => `cryptoTrade.markt:${panelId}`;

export const loadMarket = (panelId: string): CryptoMarket =>
  readText(marketKey(panelId)) === "futures" ? "futures" : "spot";

export const saveMarket = (panelId: string, market: CryptoMarket): unknown => writeText(marketKey(panelId), market);
