import { type NumberRules, readTyped, type Typed } from "../../../ui";
import { createPanelForms } from "../../panel-forms";
import { moneySign, type OrderPricesStore } from "./order-prices";

export type RiskAmountUnit = "percent" | "currency";
export type TradeDirection = "long" | "short";

/** What holds for one symbol alone. */
interface SymbolForm {
  lot: string;
  /** Stop-loss and take-profit of a classic order: price texts, empty for none. */
  sl: string;
  tp: string;
  /** The stop-losses of an order by risk, one for each side, as lines on the chart. */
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

/** What the user set, by hand or on the chart. Numbers that he typed are texts; `numberIn` reads them. */
export interface TicketForm extends SymbolForm, PanelForm {
  riskAmount: string;
}

export const NO_LINES = { linesShown: false, longSl: null, shortSl: null } as const satisfies Partial<TicketForm>;

const SYMBOL_START: SymbolForm = { lot: "0.10", sl: "", tp: "", ...NO_LINES };
const PANEL_START: PanelForm = { riskPercent: "1.0", riskUnit: "percent", rr: "2", direction: "long" };
const AMOUNT_START = "50";
export const TICKET_START: TicketForm = { ...PANEL_START, ...SYMBOL_START, riskAmount: AMOUNT_START };

/** A sum of money has cents at the most. */
export const FORM_RULES = {
  lot: { min: 0 },
  riskPercent: { min: 0 },
  riskAmount: { min: 0, decimals: 2 },
  rr: { min: 0 },
} as const satisfies Partial<Record<keyof TicketForm, NumberRules>>;

export type FormNumber = keyof typeof FORM_RULES;

export const readForm = (form: TicketForm, field: FormNumber): Typed => readTyped(form[field], FORM_RULES[field]);

/** Null for all that is no number above 0. */
export function numberIn(form: TicketForm, field: FormNumber): number | null {
  const typed = readForm(form, field);
  return typed.is === "number" && typed.value > 0 ? typed.value : null;
}

/** Five lots of one symbol may be a fortune of another, and 5000 yen are no 5000 dollars. */
interface KeptForm extends PanelForm {
  /** The symbol that the ticket shows stands at the end. */
  bySymbol: ReadonlyMap<string, SymbolForm>;
  /** By what the ticket called the money. */
  riskAmounts: ReadonlyMap<string, string>;
}

const START: KeptForm = { ...PANEL_START, bySymbol: new Map(), riskAmounts: new Map() };
const forms = createPanelForms(START, (form) => ({
  ...form,
  bySymbol: new Map([...form.bySymbol].map(([symbol, own]) => [symbol, { ...own, lot: firstLot(own.lot) }])),
  riskAmounts: START.riskAmounts,
}));
export const TicketFormsStore = forms.store;

/** Whose form it is, and in which money. */
export interface TicketPlace {
  panelId: string;
  symbol: string;
  prices: OrderPricesStore;
}

const formAt = ({ symbol, prices }: TicketPlace, { bySymbol, riskAmounts, ...ofPanel }: KeptForm): TicketForm => ({
  ...ofPanel,
  ...(bySymbol.get(symbol) ?? { ...SYMBOL_START, lot: firstLot([...bySymbol.values()].at(-1)?.lot ?? "") }),
  riskAmount: riskAmounts.get(moneySign(prices.getState())) ?? AMOUNT_START,
});

/** Whoever trades less than the usual start goes on with that. */
function firstLot(last: string): string {
  const typed = readTyped(last, FORM_RULES.lot);
  return typed.is === "number" && typed.value > 0 && typed.value < Number(SYMBOL_START.lot) ? last : SYMBOL_START.lot;
}

export const ticketFormOf = (place: TicketPlace): TicketForm => formAt(place, forms.formOf(place.panelId));

export function useTicketForm(place: TicketPlace): TicketForm {
  place.prices(moneySign);
  return formAt(place, forms.useForm(place.panelId));
}

export function changeTicketForm(place: TicketPlace, patch: Partial<TicketForm>): void {
  const { lot, sl, tp, linesShown, longSl, shortSl, riskAmount, ...ofPanel } = { ...ticketFormOf(place), ...patch };
  const { bySymbol, riskAmounts } = forms.formOf(place.panelId);
  forms.change(place.panelId, {
    ...ofPanel,
    bySymbol: new Map(bySymbol).set(place.symbol, { lot, sl, tp, linesShown, longSl, shortSl }),
    riskAmounts: new Map(riskAmounts).set(moneySign(place.prices.getState()), riskAmount),
  });
}

/** To be called when the panel comes to a symbol. */
export function showTicketForm(place: TicketPlace): void {
  changeTicketForm(place, {});
  const bySymbol = new Map(forms.formOf(place.panelId).bySymbol);
  const shown = bySymbol.get(place.symbol);
  bySymbol.delete(place.symbol);
  if (shown) forms.change(place.panelId, { bySymbol: bySymbol.set(place.symbol, shown) });
}
