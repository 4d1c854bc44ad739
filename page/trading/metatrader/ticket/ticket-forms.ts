import { createPanelForms } from "../../panel-forms";
import type { TradeDirection } from "./trade-lines-store";

export type RiskAmountUnit = "percent" | "currency";

/** What the user typed, as texts. */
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

export const {
  store: TicketFormsStore,
  useForm: useTicketForm,
  change: changeTicketForm,
} = createPanelForms<TicketForm>(TICKET_START);
