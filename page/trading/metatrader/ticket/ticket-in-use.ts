import { useEffect } from "react";
import { createStore } from "../../../state/storage/create-store";

interface OpenTicket {
  panelId: string;
  symbol: string;
  account: string | null;
}

/** The one that was used last at the end. */
const OpenTicketsStore = createStore<{ tickets: readonly OpenTicket[] }>(() => ({ tickets: [] }));

/** Whether the chart's lines are this ticket's: of several for one symbol, they are those of the one that was used last. */
export function useTicketInUse({ panelId, symbol, account }: OpenTicket): boolean {
  useEffect(() => {
    const ticket = { panelId, symbol, account };
    OpenTicketsStore.setState(({ tickets }) => ({ tickets: [...tickets, ticket] }));
    return () => OpenTicketsStore.setState(({ tickets }) => ({ tickets: tickets.filter((one) => one !== ticket) }));
  }, [panelId, symbol, account]);
  return OpenTicketsStore(({ tickets }) => tickets.findLast((one) => one.symbol === symbol)?.panelId === panelId);
}

export const noteTicketUsed = (panelId: string): void =>
  OpenTicketsStore.setState((state) => {
    const used = state.tickets.find((one) => one.panelId === panelId);
    return used && used !== state.tickets.at(-1)
      ? { tickets: [...state.tickets.filter((one) => one !== used), used] }
      : state;
  });

/** Whose ticket a panel shows by now; undefined while it shows none. */
export const accountInTicket = (panelId: string): string | null | undefined =>
  OpenTicketsStore.getState().tickets.find((one) => one.panelId === panelId)?.account;
