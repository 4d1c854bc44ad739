import { type NumberRules, readTyped, type Typed } from "../../../ui";
import { createPanelForms } from "../../panel-forms";

export type RiskAmountUnit = "percent" | "currency";
export type TradeDirection = "long" | "short";

/** What holds for the ticket's symbol alone. */
interface SymbolForm {
  /** Stop-loss and take-profit of a classic order: price texts, empty for none. */
  sl: string;
  tp: string;
  /** The stop-losses of an order by risk, one for each side, as lines on the chart. */
  linesShown: boolean;
  longSl: number | null;
  shortSl: number | null;
}

/** What the user set, by hand or on the chart. Numbers that he typed are texts; `numberIn` reads them. */
export interface TicketForm extends SymbolForm {
  lot: string;
  riskPercent: string;
  riskAmount: string;
  riskUnit: RiskAmountUnit;
  rr: string;
  direction: TradeDirection;
}

export const NO_LINES = { linesShown: false, longSl: null, shortSl: null } as const satisfies Partial<TicketForm>;

const SYMBOL_START: SymbolForm = { sl: "", tp: "", ...NO_LINES };
const PANEL_START: Omit<TicketForm, keyof SymbolForm> = {
  lot: "0.10",
  riskPercent: "1.0",
  riskAmount: "50",
  riskUnit: "percent",
  rr: "2",
  direction: "long",
};
export const TICKET_START: TicketForm = { ...PANEL_START, ...SYMBOL_START };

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

const forms = createPanelForms<typeof PANEL_START & { bySymbol: ReadonlyMap<string, SymbolForm> }>({
  ...PANEL_START,
  bySymbol: new Map(),
});
export const TicketFormsStore = forms.store;

/** Whose form it is: levels on one symbol are none on another. */
export interface TicketPlace {
  panelId: string;
  symbol: string;
}

const formAt = ({ symbol }: TicketPlace, { bySymbol, ...ofPanel }: ReturnType<typeof forms.formOf>): TicketForm => ({
  ...ofPanel,
  ...(bySymbol.get(symbol) ?? SYMBOL_START),
});

export const ticketFormOf = (place: TicketPlace): TicketForm => formAt(place, forms.formOf(place.panelId));

export const useTicketForm = (place: TicketPlace): TicketForm => formAt(place, forms.useForm(place.panelId));

export function changeTicketForm(place: TicketPlace, patch: Partial<TicketForm>): void {
  const { sl, tp, linesShown, longSl, shortSl, ...ofPanel } = { ...ticketFormOf(place), ...patch };
  const bySymbol = new Map(forms.formOf(place.panelId).bySymbol);
  forms.change(place.panelId, {
    ...ofPanel,
    bySymbol: bySymbol.set(place.symbol, { sl, tp, linesShown, longSl, shortSl }),
  });
}
