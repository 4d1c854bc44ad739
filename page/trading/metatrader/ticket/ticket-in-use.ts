import { useEffect } from "react";
import { createStore } from "../../../state/storage/create-store";

interface OpenTicket {
  panelId: string;
  symbol: string;
  account: string | null;
}

interface Tickets {
  open: readonly OpenTicket[];
  /** By panel, the last one at the end. It outlives the tickets: a panel gets a new one with each symbol and account. */
  used: readonly string[];
}

const TicketsStore = createStore<Tickets>(() => ({ open: [], used: [] }));

/** Whether the chart's lines are this ticket's: of several for one symbol, they are those of the one that was used last. */
export function useTicketInUse({ panelId, symbol, account }: OpenTicket): boolean {
  useEffect(() => {
    const ticket = { panelId, symbol, account };
    TicketsStore.setState(({ open }) => ({ open: [...open, ticket] }));
    return () => TicketsStore.setState(({ open }) => ({ open: open.filter((one) => one !== ticket) }));
  }, [panelId, symbol, account]);
  return TicketsStore(({ open, used }) => {
    const panels = open.filter((one) => one.symbol === symbol).map((one) => one.panelId);
    return (used.findLast((id) => panels.includes(id)) ?? panels.at(-1)) === panelId;
  });
}

export const noteTicketUsed = (panelId: string): void =>
  TicketsStore.setState((state) =>
    state.used.at(-1) === panelId ? state : { used: [...state.used.filter((id) => id !== panelId), panelId] },
  );

/** Whose ticket a panel shows by now; undefined while it shows none. */
export const accountInTicket = (panelId: string): string | null | undefined =>
  TicketsStore.getState().open.find((one) => one.panelId === panelId)?.account;
