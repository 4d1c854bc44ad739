import { type NumberRules, readTyped, type Typed } from "../../../ui";
import { createPanelForms } from "../../panel-forms";
import type { TradeDirection } from "./trade-lines-store";

export type RiskAmountUnit = "percent" | "currency";

/** What the user typed, as texts; `numberIn` reads them. */
export interface TicketForm {
  lot: string;
  riskPercent: string;
  riskAmount: string;
  riskUnit: RiskAmountUnit;
  rr: string;
  direction: TradeDirection;
}

export const TICKET_START: TicketForm = {
  lot: "0.10",
  riskPercent: "1.0",
  riskAmount: "50",
  riskUnit: "percent",
  rr: "2",
  direction: "long",
};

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

export const {
  store: TicketFormsStore,
  useForm: useTicketForm,
  change: changeTicketForm,
} = createPanelForms<TicketForm>(TICKET_START);
