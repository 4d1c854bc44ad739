import { useEffect } from "react";
import { createStore } from "../storage/create-store";
import { useLastUsed } from "../workspace/used-panels";
import { forgetWithPanel } from "./forget-panel";

export interface OpenTicket {
  panelId: string;
  symbol: string;
  /** The connection that it trades on; null without any. */
  account: string | null;
}

interface Tickets {
  /** One for each panel, until that is closed: what a minimised one would order stays on the charts. */
  tickets: readonly (OpenTicket & { isShown: boolean })[];
}

const TicketsStore = createStore<Tickets>(() => ({ tickets: [] }));
forgetWithPanel((panelId) =>
  TicketsStore.setState(({ tickets }) => ({ tickets: tickets.filter((one) => one.panelId !== panelId) })),
);

export function useOpenTicket({ panelId, symbol, account }: OpenTicket): void {
  useEffect(() => {
    const ticket = { panelId, symbol, account, isShown: true };
    TicketsStore.setState(({ tickets }) => ({
      tickets: [...tickets.filter((one) => one.panelId !== panelId), ticket],
    }));
    return () =>
      TicketsStore.setState(({ tickets }) => ({
        tickets: tickets.map((one) => (one === ticket ? { ...ticket, isShown: false } : one)),
      }));
  }, [panelId, symbol, account]);
}

/** Whose ticket a panel showed last; undefined while it has shown none. */
export const accountInTicket = (panelId: string): string | null | undefined =>
  TicketsStore.getState().tickets.find((one) => one.panelId === panelId)?.account;

/** The panel whose ticket a chart of the symbol shows and drags: of several, the one that was used last. */
export function useTicketInUse(symbol: string, isMeant: (account: string | null) => boolean): string | null {
  const tickets = TicketsStore((state) => state.tickets);
  const meant = tickets.filter((one) => one.symbol === symbol && isMeant(one.account));
  const shown = meant.filter(({ isShown }) => isShown);
  return useLastUsed((shown.length > 0 ? shown : meant).map(({ panelId }) => panelId));
}
