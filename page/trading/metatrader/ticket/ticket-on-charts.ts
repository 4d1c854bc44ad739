import { useEffect } from "react";
import { useTicketInUse } from "../../../state/trade-route/open-tickets";
import { createPanelForms } from "../../panel-forms";
import type { TicketSource } from "./use-ticket";

const sources = createPanelForms<{ source: TicketSource | null }>({ source: null });

export function useForCharts(source: TicketSource): void {
  const { panelId, symbol, connection, record, prices } = source;
  useEffect(() => sources.change(panelId, { source }), [panelId, symbol, connection, record, prices]);
}

export const usePanelOnCharts = (symbol: string): string | null =>
  useTicketInUse((ticket) => ticket.symbol === symbol && !ticket.market);

/** Returns the MetaTrader order form whose stop and target are shown on the charts of a symbol. */
export function useTicketOnCharts(symbol: string): TicketSource | null {
  const { source } = sources.useForm(usePanelOnCharts(symbol) ?? "");
  return source?.symbol === symbol ? source : null;
}
