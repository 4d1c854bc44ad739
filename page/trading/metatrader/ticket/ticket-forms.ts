import { accountKey } from "../../../state/accounts/identity";
import type { Connection } from "../../../state/types";
import { type NumberRules, readTyped, type Typed } from "../../../ui";
import { createPanelForms } from "../../panel-forms";
import { moneySign, type OrderPricesStore } from "./order-prices";

export type RiskAmountUnit = "percent" | "currency";
export type TradeDirection = "long" | "short";

/** The part of the form that belongs to one symbol. */
interface SymbolForm {
  /** The stop-loss and take-profit of an order whose lots the user types. An empty string means none. */
  sl: string;
  tp: string;
  /**
   * True if the chart shows the stop-loss lines of an order whose lots are calculated from the risk. `longSl` and
   * `shortSl` are the prices of these lines.
   */
  linesShown: boolean;
  longSl: number | null;
  shortSl: number | null;
}

interface PanelForm {
  riskPercent: string;
  riskUnit: RiskAmountUnit;
  rr: string;
  direction: TradeDirection;
}

/** Everything that the user has set in the ticket or on the chart. Typed numbers are stored as text. */
export interface TicketForm extends SymbolForm, PanelForm {
  lot: string;
  riskAmount: string;
}

export const NO_LINES = { linesShown: false, longSl: null, shortSl: null } as const satisfies Partial<TicketForm>;

const SYMBOL_START: SymbolForm = { sl: "", tp: "", ...NO_LINES };
const PANEL_START: PanelForm = { riskPercent: "1.0", riskUnit: "percent", rr: "2", direction: "long" };
const SIZE_START = { lot: "0.10", riskAmount: "50" };
export const TICKET_START: TicketForm = { ...PANEL_START, ...SYMBOL_START, ...SIZE_START };

/** Amounts of money have two decimals at most. `typed-lots` also checks the account's limits for lots. */
export const FORM_RULES = {
  lot: { min: 0 },
  riskPercent: { min: 0 },
  riskAmount: { min: 0, decimals: 2 },
  rr: { min: 0 },
} as const satisfies Partial<Record<keyof TicketForm, NumberRules>>;

/** The number fields that `readForm` reads. Lots are read by `typed-lots`. */
export type FormNumber = Exclude<keyof typeof FORM_RULES, "lot">;

export const readForm = (form: TicketForm, field: FormNumber): Typed => readTyped(form[field], FORM_RULES[field]);

/** Returns null for everything that isn't a number above 0. */
export function numberIn(form: TicketForm, field: FormNumber): number | null {
  const typed = readForm(form, field);
  return typed.is === "number" && typed.value > 0 ? typed.value : null;
}

/**
 * The sizes that the user has typed: lots for each account and symbol, or amounts of money for each account and
 * currency. The size that the ticket shows now is always the last entry.
 */
type Sizes = ReadonlyMap<string, string>;

/** Each symbol has its own size in lots, because five lots of one symbol can be far too much for another symbol. */
interface KeptForm extends PanelForm {
  bySymbol: ReadonlyMap<string, SymbolForm>;
  lots: Sizes;
  riskAmounts: Sizes;
}

const START: KeptForm = { ...PANEL_START, bySymbol: new Map(), lots: new Map(), riskAmounts: new Map() };
const forms = createPanelForms(START);
export const TicketFormsStore = forms.store;

/**
 * Identifies a ticket's form. `prices` is needed because it contains the account's currency, and the form stores a
 * separate `riskAmount` for each currency.
 */
export interface TicketPlace {
  panelId: string;
  symbol: string;
  connection: Pick<Connection, "id"> | null;
  prices: OrderPricesStore;
}

const keysOf = ({ symbol, connection, prices }: TicketPlace) => {
  const ofAccount = (what: string) => JSON.stringify([connection && accountKey(connection.id), what]);
  return { lot: ofAccount(symbol), riskAmount: ofAccount(moneySign(prices.getState())) };
};

function formAt(place: TicketPlace, { bySymbol, lots, riskAmounts, ...ofPanel }: KeptForm): TicketForm {
  const keys = keysOf(place);
  const sizeOf = (field: keyof typeof SIZE_START, kept: Sizes) =>
    kept.get(keys[field]) ?? firstSize(field, [...kept.values()].at(-1) ?? "");
  return {
    ...ofPanel,
    ...(bySymbol.get(place.symbol) ?? SYMBOL_START),
    lot: sizeOf("lot", lots),
    riskAmount: sizeOf("riskAmount", riskAmounts),
  };
}

/** Returns the first size for a new symbol or account: the default size, or the last typed size if it is smaller. */
function firstSize(field: keyof typeof SIZE_START, last: string): string {
  const typed = readTyped(last, FORM_RULES[field]);
  const start = SIZE_START[field];
  return typed.is === "number" && typed.value > 0 && typed.value < Number(start) ? last : start;
}

export const ticketFormOf = (place: TicketPlace): TicketForm => formAt(place, forms.formOf(place.panelId));

export function useTicketForm(place: TicketPlace): TicketForm {
  place.prices(moneySign);
  return formAt(place, forms.useForm(place.panelId));
}

export function changeTicketForm(place: TicketPlace, patch: Partial<TicketForm>): void {
  const { lot, sl, tp, linesShown, longSl, shortSl, riskAmount, ...ofPanel } = { ...ticketFormOf(place), ...patch };
  const { bySymbol, lots, riskAmounts } = forms.formOf(place.panelId);
  const keys = keysOf(place);
  const withLast = (kept: Sizes, key: string, size: string) =>
    new Map([...kept].filter(([other]) => other !== key)).set(key, size);
  forms.change(place.panelId, {
    ...ofPanel,
    bySymbol: new Map(bySymbol).set(place.symbol, { sl, tp, linesShown, longSl, shortSl }),
    lots: withLast(lots, keys.lot, lot),
    riskAmounts: withLast(riskAmounts, keys.riskAmount, riskAmount),
  });
}

/**
 * Call after the panel has changed to another symbol or account. Moves the sizes that the ticket now shows to the end
 * of `lots` and `riskAmounts`, because `firstSize` gets the last typed size from there when the user changes to a new
 * symbol or account.
 */
export const showTicketForm = (place: TicketPlace): void => changeTicketForm(place, {});
